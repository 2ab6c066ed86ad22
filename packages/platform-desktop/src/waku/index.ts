/** Real-time traffic: payloads by content topic, over whichever relay can be reached. */
import type { DesktopWakuOptions } from './connection.ts'
import {
  createWakuTransport,
  type WakuConnection,
  type WakuConnectionEvents,
  type WakuTransport,
} from './transport.ts'

export type { PeerCandidates } from './candidates.ts'
export type { DesktopWakuOptions } from './connection.ts'
export { DesktopTransportError } from './errors.ts'
export type { PublishOptions, RefreshReason, WakuState, WakuTransport } from './transport.ts'

/** The libraries behind a connection are slow to load, so nobody waits for them before the first. */
function openConnection(options: DesktopWakuOptions, events: WakuConnectionEvents): WakuConnection {
  const made = import('./connection.ts').then(({ createConnection }) =>
    createConnection(options, events),
  )
  return {
    start: async (signal) => (await made).start(signal),
    stop: async () => (await made).stop(),
    publish: async (...message) => (await made).publish(...message),
    subscribe: async (topic, maySwitch) => (await made).subscribe(topic, maySwitch),
    unsubscribe: async (topic) => (await made).unsubscribe(topic),
  }
}

export const createDesktopWaku = (options: DesktopWakuOptions): WakuTransport =>
  createWakuTransport((events) => openConnection(options, events), options.timeoutMs)
