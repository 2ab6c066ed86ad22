import type { KeyPair } from '@quorl/crypto-app-sdk'
import { type AccountGateway, did16, type ServerClock } from '../../../../gateways/index.ts'
import { didKey, hexToBytes } from '../../../../lib/index.ts'
import {
  type DeviceSession,
  type PrekeyPair,
  signedPrekeysOf,
} from '../../../identity/device/index.ts'
import type { MessageDeps } from '../dependencies.ts'
import { createSessionStore } from '../session/index.ts'
import { createAccountKeys } from './account-keys.ts'
import { createHandshakeOrigins, type OriginPorts } from './handshake-origins.ts'
import type { ParsedMessage } from './parsed-message.ts'

/** The keys with which this device answers those who open a session with it. */
export interface DeviceKeys {
  readonly deviceId: string
  readonly ik: KeyPair
  /** All that may be in use, the likeliest first. */
  readonly spks: readonly KeyPair[]
  readonly opks: KeyPair[]
}

const toKeyPair = ({ sk, pub }: PrekeyPair): KeyPair => ({
  secretKey: hexToBytes(sk),
  publicKey: hexToBytes(pub),
})

export const devKeysFromSession = (session: DeviceSession): DeviceKeys => ({
  deviceId: session.deviceId.toLowerCase(),
  ik: toKeyPair({ sk: session.ikSk, pub: session.ikPub }),
  spks: signedPrekeysOf(session).map(toKeyPair),
  opks: session.opks.map(toKeyPair),
})

export type ReceiveBatchLifetime = ReturnType<typeof createReceiveBatchLifetime>

/** Lets whoever ends the receiving wait for the batch that runs; none starts afterwards. */
export function createReceiveBatchLifetime() {
  let closed = false
  let running: Promise<unknown> | undefined

  return {
    get closed() {
      return closed
    },

    /** Nothing once it is closed. */
    async run<T>(work: () => Promise<T>): Promise<T | undefined> {
      if (closed) return
      const batch = work()
      running = batch
      return batch
    },

    async close(): Promise<void> {
      closed = true
      await running?.catch(() => {})
    },
  }
}

export interface DecryptorPorts
  extends Pick<MessageDeps, 'chatKv' | 'chatSecure' | 'chatDeviceSession'>,
    Pick<AccountGateway, 'storeGetAccountIK'>,
    OriginPorts,
    Pick<ServerClock, 'serverTimeNow'> {
  /** Whom the account has neither among its contacts nor written to. */
  isStranger(did: string): Promise<boolean>
}

export type DecryptorDeps = NonNullable<Awaited<ReturnType<typeof defaultDecryptorDeps>>>

/** What one device receives with, from the start of its engine to the end; null without a device. */
export async function defaultDecryptorDeps(ports: DecryptorPorts) {
  const devices = ports.chatDeviceSession()
  const session = await devices.loadDeviceSession()
  if (!session) return null
  let keys = devKeysFromSession(session)
  const { getPeerAccountIk, warmPeerAccountIks } = createAccountKeys(ports)
  const { handshakeOrigin, warmHandshakeOrigins } = createHandshakeOrigins(ports, keys.deviceId)

  return {
    session,
    self16: did16(session.did),
    deviceId16: hexToBytes(session.deviceId),
    selfDidHex: didKey(session.did),
    get selfDevKeys() {
      return keys
    },
    sessions: createSessionStore(ports, session.ikPub),
    receiveBatches: createReceiveBatchLifetime(),
    getPeerAccountIk,
    handshakeOrigin,
    /** Reads the keys by which the senders of these messages are known. Never fails. */
    async warmSenderKeys(messages: readonly ParsedMessage[]): Promise<void> {
      await Promise.all([warmPeerAccountIks(messages), warmHandshakeOrigins(messages)])
    },
    isStranger: (accountHex: string) => ports.isStranger(`did:vq:${accountHex}`),
    now: ports.serverTimeNow,
    dispose: devices.subscribeDeviceSessionSaved((saved) => {
      const isSame = saved.did === session.did && saved.deviceId === session.deviceId
      if (isSame) keys = devKeysFromSession(saved)
    }),
  }
}
