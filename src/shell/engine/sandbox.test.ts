import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, it } from 'vitest'
import { temporaryDirectory } from '../../../packages/persistence/src/testing/database.ts'
import { maySandbox } from './sandbox.ts'

/** Starts the engine without a display, and says why it has no page. */
const PROGRAM = `
  import { launchEngine } from ${JSON.stringify(join(import.meta.dirname, 'index.ts'))}
  launchEngine(process.argv[1], 'en').page.catch(({ code }) => console.log(code))`

/** Runs what follows as most containers do. */
const CONTAINER = [
  ...['bwrap', '--dev-bind', '/', '/'],
  ...['--unshare-user', '--disable-userns', '--cap-drop', 'ALL'],
]

it.skipIf(!maySandbox()).each([
  ['ERR_SHELL_SANDBOX', 'where nobody can make a sandbox', CONTAINER],
  ['ERR_SHELL_ENGINE_GONE', 'elsewhere', []],
])('says %s of an engine that has ended before it had a page, %s', async (code, _, container) => {
  const [command = '', ...args] = [...container, process.execPath, '--input-type=module']
  const engine = promisify(execFile)(command, [...args, '-e', PROGRAM, temporaryDirectory()], {
    env: { PATH: process.env.PATH },
  })
  expect((await engine).stdout).toBe(`${code}\n`)
})
