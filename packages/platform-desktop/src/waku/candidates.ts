/*
 * Turns the text of an address into a relay with its peer id, and refuses what is not reached by
 * bare TCP.
 */
import { type Multiaddr, multiaddr } from '@multiformats/multiaddr'
import { DesktopTransportError } from './errors.ts'

export interface PeerCandidates {
  readonly addresses: readonly string[]
  /** The peer id of the relay to prefer, or empty. */
  readonly preferred: string
}

export interface Relay {
  readonly address: Multiaddr
  readonly peerId: string
}

const WEB = ['ws', 'wss', 'http', 'https']

export function parseRelay(text: string): Relay {
  const address = multiaddr(text)
  const parts = address.getComponents()
  // The last one counts: /p2p/A/p2p-circuit/p2p/B gives B.
  const peerId = parts.findLast(({ name }) => name === 'p2p')?.value
  const isTcp = parts.some(({ name }) => name === 'tcp')
  // Web addresses may contain tcp as well, so its presence alone is not enough.
  if (!peerId || !isTcp || parts.some(({ name }) => WEB.includes(name))) {
    throw new DesktopTransportError('ERR_WAKU_TCP_PEER', 'configure')
  }
  return { address, peerId }
}
