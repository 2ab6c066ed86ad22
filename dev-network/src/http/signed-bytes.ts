import { sha256, u64 } from '../lib/bytes.ts'
import { toBytes, toNumber, valuesAt } from '../lib/fields.ts'
import { Refusal } from '../lib/refusal.ts'
import type { Json } from '../state.ts'

type Encoder = (value: unknown, path: string) => Uint8Array

const raw =
  (length?: number): Encoder =>
  (value, path) =>
    toBytes(value, path, length)

/** One byte: the place of the value's name in the list. */
const code =
  (...names: readonly unknown[]): Encoder =>
  (value, path) => {
    const place = names.indexOf(value)
    if (place < 0) throw new Refusal(400, 'ERR_BAD_REQUEST', `${path} has an unknown value`)
    return Uint8Array.of(place)
  }

const each = (encoder: Encoder, ...names: readonly string[]) =>
  Object.fromEntries(names.map((name) => [name, encoder]))

const flag: Encoder = (value) => Uint8Array.of(value === true ? 1 : 0)

/** How a field is signed, by the last word of its path. Whatever is not named is a number. */
const ENCODERS: Readonly<Record<string, Encoder>> = {
  ...each(raw(16), 'did', 'ownerDid', 'peerDid', 'subjectDid', 'blockedDid', 'deviceId'),
  ...each(raw(16), 'groupId', 'memberDid', 'member', 'applicantDid', 'devTag'),
  ...each(raw(32), 'signerPub', 'pub', 'sessionAddr', 'groupAddr'),
  ...each(raw(32), 'ownerAnon', 'targetSignPub', 'signPub'),
  ...each(raw(), 'encryptedGroupDescription'),
  ...each(flag, 'confirmJoin', 'approve'),
  coarseSeen: code(
    'COARSE_SEEN_UNSPECIFIED',
    'COARSE_SEEN_ONLINE',
    'COARSE_SEEN_RECENT',
    'COARSE_SEEN_YESTERDAY',
    'COARSE_SEEN_WEEKDAY',
    'COARSE_SEEN_N_DAYS_AGO',
    'COARSE_SEEN_EARLIER',
  ),
  state: code(undefined, 'RELATION_STATE_SINGLE', 'RELATION_STATE_BLOCKED'),
  op: code(undefined, 'MEMBERSHIP_OP_ADD', 'MEMBERSHIP_OP_REMOVE', 'MEMBERSHIP_OP_SET_ROLE'),
  role: code(undefined, 'MEMBER_ROLE_OWNER', 'MEMBER_ROLE_MEMBER'),
  groupType: code(undefined, 'GROUP_TYPE_NORMAL', 'GROUP_TYPE_PRIVACY'),
}

const asNumber: Encoder = (value, path) => u64(toNumber(value, path))

/** A list of DIDs is signed as one digest, whatever its order. */
function digest(values: unknown[], path: string): Uint8Array {
  return sha256(...values.map((value) => toBytes(value, path, 16)).sort(Buffer.compare))
}

/**
 * `login:v1 did deviceId timestamp` names the tag and the fields that follow it, without anything
 * between them.
 */
export function signedBytes(layout: string, body: Json): Uint8Array {
  const [tag, ...paths] = layout.split(' ')
  const fields = paths.flatMap((path) => {
    const values = valuesAt(body, path)
    if (path === 'subjectDids') return [digest(values, path)]
    const encode = ENCODERS[path.split('.').at(-1) ?? ''] ?? asNumber
    return values.map((value) => encode(value, path))
  })
  return Buffer.concat([Buffer.from(`kestro:${tag}`), ...fields])
}
