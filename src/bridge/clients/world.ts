import type { Channel } from '../contract/channels.ts'
import type { Capability } from '../contract/records.ts'
import { type Host, openTransport, type Transport } from './transport.ts'

/** What a feature needs to make the clients that the page finds as its globals. */
export interface BridgeWorld {
  open(channel: Channel): Transport
  /** Whether the program has started this page with the switch "--quorl-" and this name. */
  has(name: string): boolean
  /** What `has` says of the switch, as a client tells it. */
  given(name: string): Capability
  /** Where files lie that the user has dropped; an empty text for one that a script made. */
  pathsOf(files: readonly File[]): Promise<string[]>
}

export function createBridgeWorld(
  host: Host & Pick<typeof globalThis.host, 'pathsOf'>,
  switches: readonly string[],
): BridgeWorld {
  const has = (name: string) => switches.includes(`--quorl-${name}`)
  return {
    open: (channel) => openTransport(host, channel),
    has,
    pathsOf: host.pathsOf,
    given: (name) =>
      has(name) ? { available: true } : { available: false, code: 'ERR_CAPABILITY_UNAVAILABLE' },
  }
}
