// Builds the program into `out`, to be run here, or with `--release` to be installed.
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { buildProgram } from './build/program.ts'
import { prepareRelease } from './build/release.ts'

const { values } = parseArgs({
  options: {
    release: { type: 'boolean' },
    services: { type: 'string' },
    authority: { type: 'string' },
  },
})
/** npm runs its scripts in the project's root, wherever the command was typed. */
const asTyped = (path?: string) => path && resolve(process.env.INIT_CWD ?? '', path)

await buildProgram('out')
if (values.release) {
  const [services, authority] = [asTyped(values.services), asTyped(values.authority)]
  prepareRelease('out', { services, authority })
  if (!services) console.log('It has no services but placeholders: name a file with --services.')
}
