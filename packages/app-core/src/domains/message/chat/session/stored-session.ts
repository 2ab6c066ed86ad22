import type { InitMessage, RatchetSession } from '@quorl/crypto-app-sdk'
import { asList, asRecord, asText, bytesToHex } from '../../../../lib/index.ts'

/** An earlier session, which may still open late messages. */
export interface ArchivedSession {
  /** The ephemeral key of the first message that created it, where this device answered one. */
  readonly id?: string
  /** The generation that it was the session of. */
  readonly gen: number
  /** On the servers' clock. */
  readonly at: number
  readonly s: RatchetSession
}

export interface SessionArchive {
  /** The `id` of the session in use. */
  readonly currentId?: string
  /** The newest first. */
  readonly entries: readonly ArchivedSession[]
}

/** A handshake that this device started and the peer has not answered. */
export interface PendingInit extends InitMessage {
  /** The own ratchet key of the session that it belongs to. */
  readonly sessionDh?: string
}

const toStored = ({ dhs, dhr, rk, cks, ckr, ns, nr, pn, skipped, gaps }: RatchetSession) => ({
  dhs: { secretKey: bytesToHex(dhs.secretKey), publicKey: bytesToHex(dhs.publicKey) },
  dhr,
  rk: bytesToHex(rk),
  cks: cks && bytesToHex(cks),
  ckr: ckr && bytesToHex(ckr),
  ns,
  nr,
  pn,
  skipped: Array.from(skipped, ([place, key]) => [place, bytesToHex(key)]),
  gaps: gaps?.map(({ dhPub, start, ck, missing }) => ({
    dhPub,
    start,
    ck: bytesToHex(ck),
    missing: bytesToHex(missing),
  })),
})

/** The value of each hex digit, by its character code. */
const DIGITS = Array.from({ length: 128 }, (_, code) =>
  Number.parseInt(String.fromCharCode(code), 16),
)

/** Checks and reads in one pass: a session can hold two thousand keys. */
function keyFrom(value: unknown): Uint8Array {
  const key = new Uint8Array(32)
  if (typeof value !== 'string' || value.length !== 64) throw new TypeError('a key is damaged')
  for (let i = 0; i < key.length; i++) {
    const byte = 16 * DIGITS[value.charCodeAt(2 * i)] + DIGITS[value.charCodeAt(2 * i + 1)]
    if (Number.isNaN(byte)) throw new TypeError('a key is damaged')
    key[i] = byte
  }
  return key
}

function countFrom(value: unknown): number {
  if (typeof value === 'number' && value >= 0) return value
  throw new TypeError('a number is damaged')
}

function gapFrom(value: unknown) {
  const { dhPub, start, ck, missing } = asRecord(value)
  return {
    dhPub: asText(dhPub),
    start: countFrom(start),
    ck: keyFrom(ck),
    missing: keyFrom(missing), // as long as a key
  }
}

/** Fails on what `toStored` would not have given: a session with a wrong key opens nothing. */
function fromStored(value: unknown): RatchetSession {
  const { dhs, dhr, rk, cks, ckr, ns, nr, pn, skipped, gaps } = asRecord(value)
  const { secretKey, publicKey } = asRecord(dhs)
  return {
    dhs: { secretKey: keyFrom(secretKey), publicKey: keyFrom(publicKey) },
    dhr: dhr === null ? null : bytesToHex(keyFrom(dhr)),
    rk: keyFrom(rk),
    cks: cks === null ? null : keyFrom(cks),
    ckr: ckr === null ? null : keyFrom(ckr),
    ns: countFrom(ns),
    nr: countFrom(nr),
    pn: countFrom(pn),
    skipped: new Map(
      asList(skipped).map((entry) => {
        const [place, key] = asList(entry)
        return [asText(place), keyFrom(key)]
      }),
    ),
    gaps: gaps === undefined ? gaps : asList(gaps).map(gapFrom),
  }
}

/** The same session always gives the same text. */
export const serializeSession = (session: RatchetSession): string =>
  JSON.stringify(toStored(session))

export const deserializeSession = (text: string): RatchetSession => fromStored(JSON.parse(text))

export const serializeArchive = ({ currentId, entries }: SessionArchive): string =>
  JSON.stringify({
    currentId,
    entries: entries.map(({ id, gen, at, s }) => ({ id, gen, at, s: toStored(s) })),
  })

const idFrom = (value: unknown) => asText(value) || undefined

export function deserializeArchive(text: string): SessionArchive {
  const { currentId, entries } = asRecord(JSON.parse(text))
  return {
    currentId: idFrom(currentId),
    entries: asList(entries).map((entry) => {
      const { id, gen, at, s } = asRecord(entry)
      return { id: idFrom(id), gen: countFrom(gen), at: countFrom(at), s: fromStored(s) }
    }),
  }
}

export const serializeInit = (
  { ikPub, ekPub, opkPub }: InitMessage,
  { dhs }: RatchetSession,
): string => JSON.stringify({ ikPub, ekPub, opkPub, sessionDh: bytesToHex(dhs.publicKey) })

export function deserializeInit(text: string): PendingInit {
  const { ikPub, ekPub, opkPub, sessionDh } = asRecord(JSON.parse(text))
  return {
    ikPub: bytesToHex(keyFrom(ikPub)),
    ekPub: bytesToHex(keyFrom(ekPub)),
    opkPub: opkPub === null ? null : bytesToHex(keyFrom(opkPub)),
    sessionDh: idFrom(sessionDh),
  }
}
