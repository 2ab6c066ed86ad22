import { AppCoreError, type HlcValue } from '../../../../lib/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import type { SessionStore } from '../session/index.ts'
import type { MessageHeader } from './outbound-message.ts'
import type { Trace } from './send-trace.ts'

export interface SendOptions extends MessageHeader {
  /** Lets a receipt open sessions too. */
  readonly forceInit?: boolean
  /** The number that an earlier attempt at the same message took. */
  readonly reuseSeq?: number
  /** Asked last before the message takes its number: whoever deletes it while it waits sends nothing. */
  isWanted?(): boolean
  /** Runs with the message's number before anything of it leaves, and fails the send if it fails. */
  rememberSeq?(seq: number): Promise<void>
  /** Is told the clock that the message leaves with, before anybody can answer it. */
  noteClock?(hlc: HlcValue): void
  /** Takes the sealed content; nothing is published then, and no number used. */
  captureEnvelope?(content: Uint8Array): void
  /** With `captureEnvelope`: the one device to seal for, if it has a session. */
  readonly onlyDeviceHex?: string
}

export function assertWanted({ isWanted }: Pick<SendOptions, 'isWanted'>): void {
  if (isWanted?.() === false) throw new AppCoreError('ERR_MESSAGE_DELETED', 'nothing was sent')
}

/** The network as a sender needs it. */
export interface PublishPort {
  /** 'connected', or how far it is from that. */
  readonly state: string
  publish(topic: string, payload: Uint8Array, options: { ephemeral: boolean }): Promise<void>
}

/** A message on its way out, under the device that sends it. */
export interface Outgoing {
  readonly self: DeviceSession
  readonly transport: PublishPort
  readonly sessions: SessionStore
  readonly peerDid: string
  readonly plaintext: Uint8Array
  readonly options: SendOptions
  /** Only the account's other devices get it. */
  readonly isToSelf: boolean
  readonly isReceipt: boolean
  readonly trace: Trace
}
