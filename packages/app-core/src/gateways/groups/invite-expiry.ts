import { asRecord, canonicalDid, hexToBytes, messageOf } from '../../lib/index.ts'
import { ServiceError } from '../http/index.ts'
import { canonical, type SigningSession } from '../store/index.ts'
import { parseUint64 } from './uint64.ts'

/** How long the current invite into a group holds. */
export interface InviteExpiryState {
  readonly ver: number
  /** The store has an end for this version, or knows that there is none. */
  readonly found: boolean
  /** Milliseconds, or 0 for no end. */
  readonly expiry: number
  /** Counts the changes. A decimal text of up to 64 bits: compare it as a big integer. */
  readonly revision: string
  /** In privacy groups, the end that the owner signed when the version was issued. */
  readonly originalExpiry?: number
}

const MAX_UINT32 = 2 ** 32 - 1

const invalid = (field: string) => new Error(`invite-expiry: invalid ${field}`)

/** The decimal text in its shortest form. */
export function inviteExpiryRevision(value: unknown): string {
  const revision = parseUint64(value)
  if (revision === undefined) throw invalid('revision')
  return String(revision)
}

export function inviteExpiryMillis(value: unknown, field: string): number {
  const millis = Number(parseUint64(value))
  if (!Number.isSafeInteger(millis)) throw invalid(field)
  return millis
}

export const isVersion = (value: unknown, least = 0): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= least && value <= MAX_UINT32

function readState(state: unknown): InviteExpiryState {
  if (typeof state !== 'object' || state === null || Array.isArray(state)) {
    throw new Error('missing state')
  }
  const { ver = 0, found = false, expiry = '0', revision = '0' } = asRecord(state)
  if (!isVersion(ver) || typeof found !== 'boolean') throw new Error('invalid ver/found')
  return {
    ver,
    found,
    expiry: inviteExpiryMillis(expiry, 'expiry'),
    revision: inviteExpiryRevision(revision),
  }
}

/** Links are built and shared by this record: a damaged one must not pass for another. */
export function parseInviteExpiryState(state: unknown, operation: string): InviteExpiryState {
  try {
    return readState(state)
  } catch (error) {
    const code = 'ERR_INVITE_EXPIRY_RESPONSE'
    console.warn('[store] 邀请有效期响应无效', { operation, code, message: messageOf(error) })
    throw new ServiceError(code, `${operation}: invalid invite expiry response`)
  }
}

/** The account may have changed since the caller asked. */
export function assertInviteExpirySession({ did, grant }: SigningSession, selfDid: string): void {
  const self = canonicalDid(selfDid)
  if (canonicalDid(did) === self && canonicalDid(grant.did) === self) return
  throw new Error('group-invite: ERR_IDENTITY_CHANGED')
}

function groupIdBytes(groupId: string): Uint8Array {
  if (/^([0-9a-f]{2}){1,32}$/i.test(groupId)) return hexToBytes(groupId)
  throw invalid('groupId')
}

const get = (tag: string) => (groupId: string, ts: number) =>
  canonical(tag, groupIdBytes(groupId), ts)

const update =
  (tag: string) => (groupId: string, ver: number, revision: string, expiry: number, ts: number) => {
    if (!isVersion(ver, 1) || !Number.isSafeInteger(expiry) || expiry < 0) {
      throw invalid('ver/expiry')
    }
    const changes = BigInt(inviteExpiryRevision(revision))
    return canonical(tag, groupIdBytes(groupId), ver, changes, expiry, ts)
  }

/** What the owner signs: in privacy groups with the key that only the group knows. */
export const inviteExpiryCanon = {
  get: get('kestro:group-invite-expiry-get:v1'),
  update: update('kestro:group-invite-expiry-update:v1'),
  privacyGet: get('kestro:privacy-group-invite-expiry-get:v1'),
  privacyUpdate: update('kestro:privacy-group-invite-expiry-update:v1'),
}
