/*
 * Stores and fetches an account's settings for single conversations, and pulls the changes made
 * since a known point. Each request gets its session and store from `own` and carries a proof
 * whose bytes must match what the body says. `toWire` and `fromWire` translate records between hex
 * addresses with plain numbers and the store's form. `listAllConvPrefs` strings pages together and
 * returns a mark, `maxOwnerSeq`, which the caller passes as the start of its next pull.
 */
import {
  asHex,
  asList,
  asNumber,
  asRecord,
  asText,
  b64ToBytes,
  hexToB64,
  hexToBytes,
  type JsonRecord,
} from '../lib/index.ts'
import { ownStore } from './own-store.ts'
import { canonical, did16, type StorePorts } from './store/index.ts'

/** How an account keeps one conversation. Times are milliseconds, or 0 where there is none. */
export interface ConvPref {
  /** The conversation's or group's address in hex. */
  readonly sessionAddr: string
  readonly pinned: boolean
  readonly pinnedAt: number
  readonly muted: boolean
  /** 0 for a mute that lasts until it is lifted. */
  readonly muteUntil: number
  readonly hidden: boolean
  readonly deleted: boolean
  readonly readWm: number
  /**
   * Part of the signed bytes, and what the store compares on a put: a version that it already has
   * is refused.
   */
  readonly version: number
  readonly updatedAt: number
  /** The record's place in the order of the account's changes, which the store keeps. */
  readonly ownerSeq: number
  /** The sealed private note on a group in base64. An empty one clears it. */
  readonly encryptedGroupDescription?: string
}

/**
 * `nextCursor` matters only while `reachedEnd` is false, and `maxOwnerSeq` is a safe mark only on
 * the page that reached the end.
 */
export interface ConvPrefPage {
  readonly prefs: readonly ConvPref[]
  readonly nextCursor: string
  readonly reachedEnd: boolean
  readonly maxOwnerSeq: number
}

/**
 * The shape of `listConvPrefs`, named so that `listAllConvPrefs` can be given another source of
 * pages.
 */
type ReadPage = (
  sinceOwnerSeq: number,
  cursor?: string,
  limit?: number,
  expectedOwnerDid?: string,
) => Promise<ConvPrefPage>

function putBytes(owner: string, pref: ConvPref, now: number): Uint8Array {
  const { sessionAddr, version, encryptedGroupDescription: note } = pref
  const [did, address] = [did16(owner), hexToBytes(sessionAddr)]
  // A record with a note is signed in the longer v2 form. The test is for undefined and not for
  // emptiness, because an empty note is an instruction to clear and has to be signed as well.
  return note === undefined
    ? canonical('kestro:conv-pref-put:v1', did, address, version, now)
    : canonical('kestro:conv-pref-put:v2', did, address, version, now, b64ToBytes(note))
}

const getBytes = (owner: string, address: string, now: number) =>
  canonical('kestro:conv-pref-get:v1', did16(owner), hexToBytes(address), now)

const listBytes = (owner: string, sinceOwnerSeq: number, now: number) =>
  canonical('kestro:conv-pref-list:v1', did16(owner), sinceOwnerSeq, now)

/**
 * Trims and lowercases before checking, so " AB…" and "ab…" lead to the same address. Anything but
 * 64 hex digits throws, which happens before a session is asked for or a request is sent.
 */
function addr32(sessionAddr: string): string {
  const address = sessionAddr.trim().toLowerCase()
  if (/^[0-9a-f]{64}$/.test(address)) return address
  throw new Error(`sessionAddr 必须是 32 字节(64 位 hex),实际:${sessionAddr.length}字符`)
}

/**
 * Flags count only when they are exactly true. The note is left out when the store sent none, and
 * an empty one is kept: if the record is put back later, that difference decides which form is
 * signed.
 */
function fromWire(value: unknown): ConvPref {
  const pref = asRecord(value)
  const { encryptedGroupDescription: note } = pref
  return {
    sessionAddr: asHex(pref.sessionAddr),
    pinned: pref.pinned === true,
    pinnedAt: asNumber(pref.pinnedAt),
    muted: pref.muted === true,
    muteUntil: asNumber(pref.muteUntil),
    hidden: pref.hidden === true,
    deleted: pref.deleted === true,
    readWm: asNumber(pref.readWm),
    version: asNumber(pref.version),
    updatedAt: asNumber(pref.updatedAt),
    ownerSeq: asNumber(pref.ownerSeq),
    ...(typeof note === 'string' ? { encryptedGroupDescription: note } : {}),
  }
}

/**
 * Numbers travel as decimal strings and the address as base64. `ownerSeq` is left out, since the
 * store assigns it.
 */
const toWire = (pref: ConvPref): JsonRecord => ({
  sessionAddr: hexToB64(pref.sessionAddr),
  pinned: pref.pinned,
  pinnedAt: String(pref.pinnedAt),
  muted: pref.muted,
  muteUntil: String(pref.muteUntil),
  hidden: pref.hidden,
  deleted: pref.deleted,
  readWm: String(pref.readWm),
  version: String(pref.version),
  updatedAt: String(pref.updatedAt),
  encryptedGroupDescription: pref.encryptedGroupDescription,
})

export type ConvPrefGateway = ReturnType<typeof createConvPrefGateway>

export function createConvPrefGateway(store: StorePorts) {
  const own = ownStore(store, { changed: 'ERR_CONV_PREF_ACCOUNT_CHANGED' })

  const listConvPrefs: ReadPage = async (sinceOwnerSeq, cursor, limit = 100, expectedOwnerDid) => {
    // Rejects before anything is sent if `own` finds that the account is not the expected one.
    const { session, ownerDid, base, prove } = await own(expectedOwnerDid)
    // `sinceOwnerSeq` goes into both the body and the signed bytes and must be the same in both.
    // The callback makes the time and the proof anew whenever it is called.
    const reply = await store.postSignedRead('convPref.list', base, '/v1/conv-prefs/list', () => ({
      ownerDid,
      sinceOwnerSeq: String(sinceOwnerSeq),
      cursor: cursor || undefined,
      limit,
      ...prove((now) => listBytes(session.did, sinceOwnerSeq, now)),
    }))
    return {
      prefs: asList(reply.prefs).map(fromWire),
      nextCursor: asText(reply.nextCursor),
      reachedEnd: reply.reachedEnd === true,
      // Zero would turn the next pull into one of everything.
      maxOwnerSeq: asNumber(reply.maxOwnerSeq) || sinceOwnerSeq,
    }
  }

  return {
    listConvPrefs,

    /** Fails when the store has this version already: another device wrote first. */
    async putConvPref(pref: ConvPref, expectedOwnerDid?: string): Promise<void> {
      // The cleaned address replaces the caller's spelling, so the body and the signed bytes are
      // built from the same value.
      const checked = { ...pref, sessionAddr: addr32(pref.sessionAddr) }
      const { session, ownerDid, base, prove } = await own(expectedOwnerDid)
      await store.postStore('convPref.put', base, '/v1/conv-prefs/put', {
        ownerDid,
        pref: toWire(checked),
        ...prove((now) => putBytes(session.did, checked, now)),
      })
    },

    async getConvPref(
      sessionAddr: string,
      expectedOwnerDid?: string,
    ): Promise<{ found: false; pref: null } | { found: true; pref: ConvPref }> {
      const address = addr32(sessionAddr)
      const { session, ownerDid, base, prove } = await own(expectedOwnerDid)
      const reply = await store.postSignedRead('convPref.get', base, '/v1/conv-prefs/get', () => ({
        ownerDid,
        sessionAddr: hexToB64(address),
        ...prove((now) => getBytes(session.did, address, now)),
      }))
      // A reply that claims a hit but has no record counts as not found, so `found: true`
      // guarantees a `pref`.
      if (reply.found !== true || !reply.pref) return { found: false, pref: null }
      return { found: true, pref: fromWire(reply.pref) }
    },

    /** What changed since then. The mark moves on only when the list was read to its end. */
    async listAllConvPrefs(
      sinceOwnerSeq: number,
      maxPages = 50,
      fetchPage: ReadPage = listConvPrefs,
      expectedOwnerDid?: string,
    ): Promise<{ prefs: ConvPref[]; maxOwnerSeq: number }> {
      const prefs: ConvPref[] = []
      let cursor = ''
      for (let pages = 0; pages < maxPages; pages++) {
        // The starting point stays fixed while the cursor moves through the pages. The undefined
        // limit selects the default of 100, so 50 pages ask for at most 5,000 records. The
        // expected owner is checked again for each page, lest a change of account mix two lists.
        const page = await fetchPage(sinceOwnerSeq, cursor, undefined, expectedOwnerDid)
        prefs.push(...page.prefs)
        // Starting from 40, a list read to its end at 55 returns 55. If it breaks off earlier, the
        // records are still returned but the mark stays 40, so the next pull brings them again and
        // callers must cope with repeats.
        if (page.reachedEnd) return { prefs, maxOwnerSeq: page.maxOwnerSeq }
        if (!page.nextCursor) {
          console.warn('[convPref] 未 reachedEnd 但缺 nextCursor,本轮不推进水位')
          return { prefs, maxOwnerSeq: sinceOwnerSeq }
        }
        // Reached only when there is more to read and the store said where to go on.
        cursor = page.nextCursor
      }
      console.warn(`[convPref] 翻页超过${maxPages}页仍未结束,本轮不推进水位(避免漏掉未拉到的变更)`)
      return { prefs, maxOwnerSeq: sinceOwnerSeq }
    },
  }
}
