import { CryptoError } from '../errors.ts'
import {
  bytesToHex,
  generateX25519KeyPair,
  hexToBytes,
  x25519SharedSecret,
} from '../primitives/index.ts'
import { gapOf, keyIn, noteArrived, noteMissing } from './chain-gaps.ts'
import {
  decryptWith,
  encryptWith,
  kdfRk,
  messageKey,
  nextChainKey,
  type RatchetHeader,
} from './ratchet-keys.ts'
import { type RatchetSession, skippedKey } from './ratchet-session.ts'

/** How far a message may be ahead of its chain: as after some weeks away from an active friend. */
export const MAX_SKIP = 25_000

/** So many messages on their way have a key of their own. */
const MAX_SKIPPED_KEYS = 1000

export interface RatchetMessage {
  header: RatchetHeader
  ct: Uint8Array
}

export function ratchetEncrypt(session: RatchetSession, plaintext: Uint8Array): RatchetMessage {
  const { dhs, cks, pn, ns } = session
  if (!cks) {
    throw new CryptoError('INVALID_INPUT', '发送链未建立：响应方需先收到对端首条消息。')
  }
  const header = { dhPub: bytesToHex(dhs.publicKey), pn, n: ns }
  const ct = encryptWith(messageKey(cks), plaintext, header)
  session.cks = nextChainKey(cks)
  session.ns++
  return { header, ct }
}

/** The session moves only when the message opened. */
export function ratchetDecrypt(
  session: RatchetSession,
  header: RatchetHeader,
  ct: Uint8Array,
): Uint8Array {
  const { plaintext, accept } = tryMessage(session, header, ct)
  accept()
  return plaintext
}

/** Opens a message and leaves the session where it is, until the caller accepts the message. */
export function tryMessage(
  session: RatchetSession,
  header: RatchetHeader,
  ct: Uint8Array,
): { plaintext: Uint8Array; accept: () => void } {
  const place = skippedKey(header.dhPub, header.n)
  const skipped = session.skipped.get(place)
  if (skipped) {
    const plaintext = decryptWith(skipped, ct, header)
    return { plaintext, accept: () => session.skipped.delete(place) }
  }

  const gaps = session.gaps ?? []
  const gap = gapOf(gaps, header)
  if (gap) {
    const plaintext = decryptWith(keyIn(gap, header.n), ct, header)
    return { plaintext, accept: () => noteArrived(gaps, gap, header.n) }
  }

  const turn = header.dhPub === session.dhr ? undefined : receiveTurn(session, header)
  const start = turn ? 0 : session.nr
  const ck = turn ? turn.ck : session.ckr
  if (!ck) throw new CryptoError('INVALID_INPUT', '接收链未建立。')
  const keys = chainKeys(ck, start, header.n)
  const last = keys[keys.length - 1]
  const plaintext = decryptWith(messageKey(last), ct, header)

  return {
    plaintext,
    accept() {
      if (turn) completeTurn(session, header, turn.rk)
      keepSkipped(session, header.dhPub, start, keys)
      session.ckr = nextChainKey(last)
      session.nr = start + keys.length
    },
  }
}

/** How many chain steps `tryMessage` takes to reach a message. */
export function stepsTo(session: RatchetSession, header: RatchetHeader): number {
  const { dhPub, n } = header
  const gap = gapOf(session.gaps ?? [], header)
  if (gap) return n - gap.start
  if (session.skipped.has(skippedKey(dhPub, n))) return 0
  const steps = dhPub === session.dhr ? n - session.nr : n
  return steps > MAX_SKIP ? 0 : Math.max(0, steps)
}

function checkSkip(from: number, until: number): void {
  if (from + MAX_SKIP < until) {
    throw new CryptoError('INVALID_INPUT', `跳过的消息数超过上限 ${MAX_SKIP}。`)
  }
}

/** The chain's keys from message `from` on; the last one is that of message `until`. */
function chainKeys(ck: Uint8Array, from: number, until: number): Uint8Array[] {
  checkSkip(from, until)
  const keys = [ck]
  for (let n = from; n < until; n++) keys.push(nextChainKey(keys[keys.length - 1]))
  return keys
}

/** Keeps what opens the messages before the last one. */
function keepSkipped(
  session: RatchetSession,
  dhPub: string,
  from: number,
  keys: readonly Uint8Array[],
): void {
  const { skipped } = session
  const passed = keys.slice(0, -1)
  if (skipped.size + passed.length > MAX_SKIPPED_KEYS) {
    session.gaps ??= []
    noteMissing(session.gaps, dhPub, from, passed)
    return
  }
  for (const [i, ck] of passed.entries()) {
    skipped.set(skippedKey(dhPub, from + i), messageKey(ck))
  }
}

/** The peer has a new ratchet key: the keys of the chain that starts with it. */
function receiveTurn(session: RatchetSession, { dhPub, pn }: RatchetHeader) {
  if (session.ckr) checkSkip(session.nr, pn)
  return kdfRk(session.rk, x25519SharedSecret(session.dhs.secretKey, hexToBytes(dhPub)))
}

/** Leaves the peer's old chain, and answers its new key with one of our own. */
function completeTurn(session: RatchetSession, { dhPub, pn }: RatchetHeader, rk: Uint8Array): void {
  const { dhr, ckr, nr } = session
  if (dhr && ckr) keepSkipped(session, dhr, nr, chainKeys(ckr, nr, pn))
  const dhs = generateX25519KeyPair()
  const sending = kdfRk(rk, x25519SharedSecret(dhs.secretKey, hexToBytes(dhPub)))
  session.dhr = dhPub
  session.dhs = dhs
  session.rk = sending.rk
  session.cks = sending.ck
  session.pn = session.ns
  session.ns = 0
}
