/*
 * Keeps an account's list of its groups at the account's own store. Each call first gets the
 * session, the address, the owner in wire form and `prove` from `ownStore`. Normal and privacy
 * groups share the same paths but travel in separate fields, so one reader of pages serves both
 * listings, and each picks its own kind. The `rev` of a listed entry is what a deletion must bring
 * along.
 */
import type { GroupIdentity } from '@quorl/crypto-app-sdk'
import {
  asHex,
  asList,
  asNumber,
  asRecord,
  asText,
  bytesToB64,
  hexToB64,
  type JsonRecord,
} from '../../lib/index.ts'
import { ownStore } from '../own-store.ts'
import { readPages } from '../pages.ts'
import type { StorePorts } from '../store/index.ts'
import {
  GROUP_TYPE_WIRE,
  type GroupRole,
  type GroupType,
  groupCanon,
  ROLE_WIRE,
} from './canonical.ts'
import { parseUint64 } from './uint64.ts'
import { roleFromWire } from './wire.ts'

/** A normal group in the account's own index. */
export interface MyGroupRef {
  readonly groupId: string
  readonly role: GroupRole
  /**
   * 0 when the entry names no time.
   */
  readonly joinedAt: number
  readonly muted?: true
  /** Rises with every write of the entry. Decimal text. */
  readonly rev: string
}

/** A privacy group, with the keys by which it knows the account. */
export interface MyPrivacyGroupRef {
  readonly groupId: string
  readonly signPub: string
  readonly boxPub: string
  readonly joinedAt: number
  /** The sealed identity in hex, which only the account's devices can open. */
  readonly myGkEnc?: string
  readonly rev: string
}

/**
 * An entry with nothing but an id becomes a member's entry with `joinedAt` 0 and `rev` '0'.
 */
const toNormal = (value: unknown): MyGroupRef => {
  const entry = asRecord(value)
  return {
    groupId: asHex(entry.groupId),
    role: roleFromWire(entry.role),
    joinedAt: asNumber(entry.joinedAt),
    muted: entry.muted === true || undefined,
    rev: asText(entry.rev) || '0',
  }
}

/**
 * An empty sealed identity becomes undefined, so one test covers both empty and missing.
 */
const toPrivacy = (value: unknown): MyPrivacyGroupRef => {
  const entry = asRecord(value)
  return {
    groupId: asHex(entry.groupId),
    signPub: asHex(entry.signPub),
    boxPub: asHex(entry.boxPub),
    joinedAt: asNumber(entry.joinedAt),
    myGkEnc: asHex(entry.myGkEnc) || undefined,
    rev: asText(entry.rev) || '0',
  }
}

/** By which the account's devices find its groups again. It stands at the account's own store. */
export function createMyGroups(store: StorePorts) {
  const own = ownStore(store)

  async function readIndex(expectedDid: string): Promise<JsonRecord[]> {
    const { session, ownerDid, base, prove } = await own(expectedDid)
    // The body is a function, so time and signature are made when the request is built and not
    // once for all pages.
    const { pages } = await readPages((cursor) =>
      store.postSignedRead('myGroup.list', base, '/v1/my-groups/list', () => ({
        ownerDid,
        cursor,
        ...prove((now) => groupCanon.myList(session.did, now)),
      })),
    )
    return pages
  }

  return {
    async upsertMyGroupRef(entry: {
      ownerDid: string
      groupId: string
      role: GroupRole
      joinedAt?: number
      muted?: boolean
    }): Promise<{ ok: true }> {
      const { groupId, role, joinedAt, muted } = entry
      const { session, ownerDid, base, prove } = await own(entry.ownerDid)
      // A `joinedAt` of 0 and a false `muted` become undefined. The group id is signed in hex but
      // sent in base64.
      await store.postStore('myGroup.upsert', base, '/v1/my-groups/upsert', {
        normal: {
          ownerDid,
          groupId: hexToB64(groupId),
          role: ROLE_WIRE[role],
          joinedAt: joinedAt ? String(joinedAt) : undefined,
          muted: muted || undefined,
        },
        ...prove((now) => groupCanon.myUpsert(session.did, groupId, now)),
      })
      return { ok: true }
    },

    async upsertMyPrivacyGroupRef(entry: {
      groupId: string
      gk: GroupIdentity
      myGkEnc?: Uint8Array
    }): Promise<{ ok: true }> {
      const { groupId, gk, myGkEnc } = entry
      // Takes no expected account, unlike the other methods: the entry goes to whichever account
      // is signed in.
      const { session, ownerDid, base, prove } = await own()
      // Made ahead of the body because its timestamp also serves as `joinedAt`, so both name the
      // same moment.
      const proven = prove((now) => groupCanon.myUpsert(session.did, groupId, now))
      await store.postStore('myGroup.upsertPrivacy', base, '/v1/my-groups/upsert', {
        privacy: {
          ownerDid,
          groupId: hexToB64(groupId),
          signPub: bytesToB64(gk.sign.publicKey),
          boxPub: bytesToB64(gk.box.publicKey),
          joinedAt: proven.timestamp,
          myGkEnc: myGkEnc?.length ? bytesToB64(myGkEnc) : undefined,
        },
        ...proven,
      })
      return { ok: true }
    },

    // Joins the pages in their order and passes over the privacy entries in them.
    listMyGroups: async (ownerDid: string): Promise<MyGroupRef[]> =>
      (await readIndex(ownerDid)).flatMap(({ normal }) => asList(normal).map(toNormal)),

    listMyPrivacyGroups: async (ownerDid: string): Promise<MyPrivacyGroupRef[]> =>
      (await readIndex(ownerDid)).flatMap(({ privacy }) => asList(privacy).map(toPrivacy)),

    /** False when the entry has changed since it was read. */
    async deleteMyGroupRef(entry: {
      ownerDid: string
      groupId: string
      groupType: GroupType
      expectRev: string
    }): Promise<boolean> {
      const { groupId, groupType, expectRev } = entry
      // Checked before anything is sent. The comparison is with undefined because '0', the default
      // of a listed entry, is a valid revision. The parsed value goes into the signed bytes, the
      // text into the body.
      const rev = parseUint64(expectRev)
      if (rev === undefined) throw new Error('myGroup.delete: invalid revision')
      const { session, ownerDid, base, prove } = await own(entry.ownerDid)
      const { deleted } = await store.postStore('myGroup.delete', base, '/v1/my-groups/delete', {
        ownerDid,
        groupId: hexToB64(groupId),
        groupType: GROUP_TYPE_WIRE[groupType],
        expectRev,
        ...prove((now) => groupCanon.myDelete(session.did, groupId, groupType, rev, now)),
      })
      // Anything but true, a missing field included, counts as not deleted.
      return deleted === true
    },
  }
}
