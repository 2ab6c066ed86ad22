// Runs the service network for development, with all that it knows kept in one folder.
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { startServiceNetwork } from './index.ts'

const { values } = parseArgs({
  options: { dir: { type: 'string', default: '.dev/network' }, routed: { type: 'boolean' } },
})
const dir = resolve(values.dir)
/**
 * A second node of a kind takes the port two above, so in routed mode the relays get 47800 and
 * 47802, the stores 47801 and 47803.
 */
const ports = { relay: 47_800, store: 47_801, waku: 47_810 }
const net = await startServiceNetwork({ dir, ports, routed: values.routed })

console.log(`The service network runs; ${net.state.accounts.size} accounts are known.`)
console.log(`Point the program at it with QUORL_SERVICES_FILE=${resolve(dir, 'services.json')}`)
console.log('Sign the program in with "npm run phone", which reads the code from its window.')

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  // `once` gives the signal its default effect back, so a second Ctrl+C ends the process even
  // while `close` still waits.
  process.once(signal, () => {
    net.close().then(
      () => process.exit(),
      (error: unknown) => {
        console.error(error)
        process.exit(1)
      },
    )
  })
}
