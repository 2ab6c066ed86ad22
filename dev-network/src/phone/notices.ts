/*
 * Tells an account's other devices which of its records to read again. The function that
 * createNotices returns opens a new session with each device that is left, seals one body for all
 * of them, and packs body, wraps and grant into a bundle inside a relay message. That goes to the
 * account's own inbox topic, with the account as both sender and receiver. The sequence number
 * comes from the account's log in the shared state, not from a counter kept here.
 */
import { initRatchet, sealEnvelope, x3dhInitiate } from '@quorl/crypto-app-sdk'
import { inboxTopic, sessionAddress } from '../lib/addresses.ts'
import { didBytes, fromHex, hex, sha256 } from '../lib/bytes.ts'
import { hexAt, numberAt, recordAt } from '../lib/fields.ts'
import { encode } from '../lib/protobuf.ts'
import type { Device, PhoneAccount, State } from '../state.ts'
import { RELAY_MESSAGE } from '../store/relay-message.ts'

const ACCOUNT_SYNC = 31

/** What the account's other devices shall read again. */
export const SCOPES = { blocks: 1, privacy: 2, contacts: 4, preferences: 5 } as const

export type Scope = keyof typeof SCOPES

const BUNDLE = {
  senderId: [1, 'bytes'],
  body: [2, 'bytes'],
  wraps: [
    3,
    { tag: [1, 'bytes'], wrap: [2, 'bytes'], hello: [3, { ik: [1, 'bytes'], spk: [2, 'bytes'] }] },
    'many',
  ],
  sigSigner: [4, 'bytes'],
  grant: [5, { signerPub: [1, 'bytes'], did: [3, 'bytes'], sigAcctIk: [4, 'bytes'] }],
  bodyNonce: [6, 'bytes'],
} as const

/**
 * Eight bytes, big-endian: pn first, then n at offset 4. For pn 0 and n 1 that is 00 00 00 00 00
 * 00 00 01.
 */
function counters(pn: number, n: number): Buffer {
  const out = Buffer.alloc(8)
  out.writeUInt32BE(pn)
  out.writeUInt32BE(n, 4)
  return out
}

/** A new session for each notice: the phone keeps none, and the devices take the latest. */
function greet({ device }: PhoneAccount, { bundle }: Device) {
  const spkPub = hexAt(bundle, 'signedPrekey.pub')
  const { sk, initMessage } = x3dhInitiate(device, {
    ikPub: hexAt(bundle, 'deviceIkPub'),
    spkPub,
    spkSig: hexAt(bundle, 'signedPrekey.sig'),
    opkPubs: [],
  })
  // The signed prekey serves twice, in the key agreement above and as the peer's first ratchet
  // key, so both must come from the same bundle.
  const session = initRatchet({ role: 'initiator', sk, peerDhPub: fromHex(spkPub) })
  const hello = { ik: fromHex(initMessage.ikPub), spk: fromHex(initMessage.ekPub) }
  return { tag: fromHex(hexAt(bundle, 'deviceId')), session, hello }
}

/** The notes that one device of an account sends to the others. */
export function createNotices(
  state: State,
  now: () => number,
  publish: (topic: string, payload: Uint8Array) => void,
) {
  /** Other devices wait for a number that is left out, and pass over one that comes again. */
  function nextSeq({ did, device }: PhoneAccount): bigint {
    const self = didBytes(did)
    const rows = state.logs.get(hex(sessionAddress(self, self)))?.rows ?? []
    const own = rows
      .map(({ json }) => recordAt(json, 'messageId'))
      .filter((id) => hexAt(id, 'senderDeviceId') === device.deviceId)
      .map((id) => numberAt(id, 'senderSeq'))
    // The 0 covers an empty log, where Math.max would give -Infinity and BigInt would throw. No
    // rows give 1; own numbers 3 and 7 give 8.
    return BigInt(Math.max(0, ...own) + 1)
  }

  return (account: PhoneAccount, ...scopes: readonly Scope[]): void => {
    const { did, device, signer, grant } = account
    // Sessions and wraps are later matched to this list by index, so its order must stay fixed
    // from here on.
    const devices = [...(state.accounts.get(did)?.devices ?? [])]
      .filter(([id, { revoked }]) => id !== device.deviceId && !revoked)
      .map(([, other]) => greet(account, other))
    if (devices.length === 0) return
    const list = scopes.map((scope) => SCOPES[scope])
    // The scopes blocks and contacts give 0a 02 01 04: a lead byte, the count, then one byte for
    // each scope.
    const notice = Uint8Array.of(0x0a, list.length, ...list)
    const sessions = devices.map(({ session }) => session)
    const sealed = sealEnvelope(notice, sessions, signer, grant)
    const self = didBytes(did)
    const content = encode(BUNDLE, {
      senderId: self,
      body: sealed.body,
      wraps: sealed.wraps.map(({ header, ct }, index) => ({
        tag: devices[index].tag,
        wrap: Buffer.concat([fromHex(header.dhPub), counters(header.pn, header.n), ct]),
        hello: devices[index].hello,
      })),
      sigSigner: sealed.sigSigner,
      grant: {
        signerPub: fromHex(grant.signerPub),
        did: self,
        sigAcctIk: fromHex(grant.sigAcctIK),
      },
      bodyNonce: sealed.bodyNonce,
    })
    // Read once, so that timestamp and physicalTime agree.
    const time = BigInt(now())
    const payload = encode(RELAY_MESSAGE, {
      messageContent: content,
      sender: self,
      receiver: self,
      timestamp: time,
      messageId: { senderDeviceId: fromHex(device.deviceId), senderSeq: nextSeq(account) },
      hlc: { physicalTime: time, logicalCounter: 0 },
      messageHash: sha256(content),
      messageType: ACCOUNT_SYNC,
    })
    publish(inboxTopic(self), payload)
  }
}
