// Runs the local service network by itself, for programs that are started in another way.
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import {
  isRunning,
  NETWORK_DIR,
  openOnUsualPorts,
  servicesFileIn,
} from './local-network/local-network.ts'

const { values } = parseArgs({
  options: { dir: { type: 'string', default: NETWORK_DIR }, routed: { type: 'boolean' } },
})
const dir = resolve(values.dir)
if (await isRunning(dir)) {
  console.error('The local network runs already.')
  process.exit(1)
}
const network = await openOnUsualPorts(dir, values.routed)
const { relayRestUrls, storeSwarm0Url, relayPeer } = network.net.services

console.log(`The service network runs: relay, names and threshold nodes at ${relayRestUrls[0]},`)
console.log(`the store at ${storeSwarm0Url}, real-time messages at ${relayPeer}.`)
console.log(`Point a program at it with QUORL_SERVICES_FILE=${servicesFileIn(dir)}`)
console.log('Sign the program in with "npm run phone", which reads the code from its window.')

await new Promise((stop) => process.on('SIGINT', stop).on('SIGTERM', stop).on('SIGHUP', stop))
await network.close()
process.exit()
