import { randomBytes } from 'node:crypto'
import { asRecord } from '@quorl/app-core/lib'
import {
  decodeBundle,
  decodeMessage,
  encodeBundle,
  encodeMessage,
  type Message,
  MSG_TYPE,
} from '@quorl/app-core/lib/proto'
import {
  type Bundle,
  initRatchet,
  type RatchetSession,
  ratchetDecrypt,
  ratchetEncrypt,
  sealEnvelope,
  x3dhRespond,
} from '@quorl/crypto-app-sdk'
import type { ServiceNetwork } from '@quorl/dev-network'
import { inboxTopic } from '../../dev-network/src/lib/addresses.ts'
import type { Json } from '../../dev-network/src/lib/json.ts'
import { createIntake } from '../../dev-network/src/store/intake.ts'
import {
  findWrapHello,
  hasWrapForDevice,
  initFromHello,
  initiateSession,
  sdkBundleToWire,
  wireBundleToSdk,
} from '../../packages/app-core/src/domains/message/chat/wire/index.ts'

export const bytesOf = (didOrHex: string): Uint8Array =>
  Uint8Array.from(Buffer.from(didOrHex.replace('did:vq:', ''), 'hex'))

const hexOf = (base64: unknown): string => Buffer.from(String(base64), 'base64').toString('hex')

export interface Victim {
  readonly did: string
  readonly deviceId: string
}

/** The account's newest device, which is the program under test. */
export function victimOf(net: ServiceNetwork, did: string): Victim {
  const deviceId = [...(net.state.accounts.get(did)?.devices.keys() ?? [])].at(-1)
  if (!deviceId) throw new Error(`${did} has no device`)
  return { did, deviceId }
}

/** A body that somebody else has signed, with the key that its receiver was given. */
interface Received {
  readonly bundle: Bundle
  readonly contentKey: Uint8Array
}

/** Somebody with an account like any other, and a client that sends whatever they like. */
export function createAttacker(net: ServiceNetwork, account = net.phone.createAccount()) {
  const { did, device, signer, grant } = account
  const intake = createIntake({ state: net.state, now: Date.now })
  let seq = 0

  /** All that the network keeps: anybody may pull a conversation, or listen on its topic. */
  const stored = (): Json[] =>
    [...net.state.logs.values()].flatMap(({ rows }) => rows.map(({ json }) => json))

  /** What was sealed for this device, as it can tell from the outside. */
  const sealedFor = (deviceId: string) =>
    stored()
      .map(({ messageContent }) => decodeBundle(Buffer.from(String(messageContent), 'base64')))
      .filter((bundle) => hasWrapForDevice(bundle, deviceId))

  function keyIn({ wraps: [wrap] }: Bundle, session: RatchetSession): Uint8Array | undefined {
    try {
      return ratchetDecrypt(structuredClone(session), wrap.header, wrap.ct)
    } catch {
      return
    }
  }

  /** Begins a session with the victim from the keys that the store shows to everybody. */
  function lineTo(victim: Victim) {
    const { bundle } = net.state.accounts.get(victim.did)?.devices.get(victim.deviceId) ?? {}
    const { pub, sig } = asRecord(bundle?.signedPrekey)
    const { session, init } = initiateSession(device, {
      deviceId: victim.deviceId,
      ikPub: hexOf(bundle?.deviceIkPub),
      spkPub: hexOf(pub),
      spkSig: hexOf(sig),
      opkPubs: [],
      cert: { deviceId: '', ikPub: '', did: '', sigAcctIK: '' },
    })

    function payloadOf(sealed: Bundle, header: Partial<Message>): Uint8Array {
      const target = { deviceId: bytesOf(victim.deviceId), init }
      return encodeMessage({
        messageContent: encodeBundle(sdkBundleToWire(sealed, [target])),
        sender: bytesOf(did),
        receiver: bytesOf(victim.did),
        timestamp: Date.now(),
        messageId: { senderDeviceId: bytesOf(device.deviceId), senderSeq: ++seq },
        hlc: { physicalTime: Date.now(), logicalCounter: 0 },
        messageHash: randomBytes(32),
        messageType: MSG_TYPE.MESSAGE,
        ...header,
      })
    }

    return {
      seal(plaintext: string | Uint8Array, header: Partial<Message> = {}): Uint8Array {
        const bytes = typeof plaintext === 'string' ? Buffer.from(plaintext) : plaintext
        return payloadOf(sealEnvelope(bytes, [session], signer, grant), header)
      },

      /** Uses up the keys of so many messages. */
      skip(count: number): void {
        for (let at = 0; at < count; at++) ratchetEncrypt(session, new Uint8Array(32))
      },

      /** Passes on what another has signed: the signature covers neither the wraps nor the header. */
      rewrap: ({ bundle, contentKey }: Received, header: Partial<Message>): Uint8Array =>
        payloadOf({ ...bundle, wraps: [ratchetEncrypt(session, contentKey)] }, header),

      /** How many of the messages that were sealed for this device open with this line's session. */
      readable: (deviceId: string): number =>
        sealedFor(deviceId).filter((wire) => keyIn(wireBundleToSdk(wire, deviceId), session))
          .length,
    }
  }

  return {
    did,
    deviceId: device.deviceId,
    lineTo,
    sealedFor,

    /** The first text that somebody has written to this account. */
    received(): Received {
      const [wire] = sealedFor(device.deviceId)
      const hello = wire && findWrapHello(wire, device.deviceId)
      if (!hello) throw new Error('nobody has written')
      const { sk } = x3dhRespond(device, initFromHello(hello))
      const bundle = wireBundleToSdk(wire, device.deviceId)
      const contentKey = keyIn(bundle, initRatchet({ role: 'responder', sk, selfDh: device.spk }))
      if (!contentKey) throw new Error('it does not open')
      return { bundle, contentKey }
    },

    /** As any client can: through a relay, which stamps it and has it stored. */
    publish(payload: Uint8Array): void {
      const topic = inboxTopic(decodeMessage(payload).receiver)
      for (const delivery of intake.take(topic, payload)) net.relays[0].deliver(delivery)
    },
  }
}

export type Attacker = ReturnType<typeof createAttacker>
