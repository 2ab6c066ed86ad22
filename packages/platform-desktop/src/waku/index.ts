/** Real-time traffic: payloads by content topic, over whichever relay can be reached. */
import { createConnection, type DesktopWakuOptions } from './connection.ts'
import { createWakuTransport, type WakuTransport } from './transport.ts'

export type { PeerCandidates } from './candidates.ts'
export type { DesktopWakuOptions } from './connection.ts'
export { DesktopTransportError } from './errors.ts'
export type { PublishOptions, RefreshReason, WakuState, WakuTransport } from './transport.ts'

export const createDesktopWaku = (options: DesktopWakuOptions): WakuTransport =>
  createWakuTransport((events) => createConnection(options, events), options.timeoutMs)
