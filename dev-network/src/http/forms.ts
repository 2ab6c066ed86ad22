import { u64 } from '../lib/bytes.ts'
import { isRecord, malformed, toBytes, toList, toNumber } from '../lib/fields.ts'
import { badRequest } from '../lib/refusal.ts'

/** Refuses a value of another form, and gives the bytes that stand for it under a signature. */
export type Form = (value: unknown, path: string) => Uint8Array

const bytes =
  (length?: number): Form =>
  (value, path) =>
    toBytes(value, path, length)

const number: Form = (value, path) => u64(toNumber(value, path))

/** One byte: the place of the value in the list. An absent value counts as the first. */
const oneOf =
  (...values: readonly unknown[]): Form =>
  (value, path) => {
    const place = value === undefined ? 0 : values.indexOf(value)
    if (place < 0) throw badRequest(`${path} has an unknown value`)
    return Uint8Array.of(place)
  }

const flag = oneOf(false, true)

const named = (prefix: string, names: string): Form =>
  oneOf(...`UNSPECIFIED ${names}`.split(' ').map((name) => `${prefix}_${name}`))

const NEVER_SIGNED = new Uint8Array()

const text: Form = (value, path) => {
  if (typeof value !== 'string') throw malformed(path)
  return NEVER_SIGNED
}

const record: Form = (value, path) => {
  if (!isRecord(value)) throw malformed(path)
  for (const [name, field] of Object.entries(value)) {
    formOf(name)(field, path === '' ? name : `${path}.${name}`)
  }
  return NEVER_SIGNED
}

const listOf =
  (form: Form): Form =>
  (value, path) =>
    Buffer.concat(toList(value, path).map((item) => form(item, path)))

/** A pull says with it that it asks for a group; elsewhere it is the group's record. */
const flagOrRecord: Form = (value, path) => (isRecord(value) ? record : flag)(value, path)

/** Every field that a store knows. A name has the same form in whichever request it stands. */
const FORMS: readonly (readonly [Form, names: string])[] = [
  [bytes(10), 'hlc'],
  [bytes(16), 'did ownerDid peerDid subjectDid blockedDid memberDid member applicantDid'],
  [bytes(16), 'deviceId senderDeviceId groupId devTag'],
  [bytes(20), 'address'],
  [bytes(24), 'targetMsgId'],
  [bytes(32), 'signerPub deviceIkPub pub ephPk ownerAnon signPub boxPub'],
  [bytes(32), 'targetSignPub requesterSignPub sessionId sessionAddr groupAddr addr index'],
  [bytes(), 'sig sigAcctIk sigSigner sigOwnerAnon anonSig ownerSig sigWallet sigEph'],
  [bytes(), 'settingsEnc remarkEnc hintEnc myGkEnc descriptionEnc announcementEnc'],
  [bytes(), 'encryptedGroupDescription encToken encVoipToken installTag challenge randomness'],

  [number, 'timestamp updatedAt pinnedAt muteUntil until lastSeenTs joinedAt notAfter readWm'],
  [number, 'version metaVersion ver inviteVer expectedVer expectedRevision expectRev keyEpoch'],
  [number, 'expiry originalExpiry maxEpoch id limit memberCap senderSeq arrival sinceOwnerSeq'],

  [flag, 'notifyOn notifyDm notifyGroup notifyCall pinned muted hidden deleted enabled'],
  [flag, 'hideReadReceipt callPush confirmJoin approve'],

  [text, 'cursor name nickname avatarUrl memo source deviceLabel formFactor idToken'],
  [text, 'platform channel homeHint'],

  [oneOf('s', 'g'), 'scope'],
  [named('COARSE_SEEN', 'ONLINE RECENT YESTERDAY WEEKDAY N_DAYS_AGO EARLIER'), 'coarseSeen'],
  [named('RELATION_STATE', 'SINGLE BLOCKED'), 'state'],
  [named('PRIVACY_SCOPE', 'ANYONE CONTACTS ALLOWLIST'), 'whoCanMsg whoCanSee whoCanCall'],
  [named('MEMBERSHIP_OP', 'ADD REMOVE SET_ROLE REKEY'), 'op'],
  [named('MEMBER_ROLE', 'OWNER MEMBER'), 'role'],
  [named('GROUP_TYPE', 'NORMAL PRIVACY'), 'type groupType'],

  [record, 'grant device devicecert signedPrekey startToPullIndex gating wallet oidc hint'],
  [record, 'settings pref prefs presence profile edge entry bind'],
  [record, 'token inviteToken application normal privacy'],
  [flagOrRecord, 'group'],
  [listOf(record), 'oneTimePrekeys'],
  [listOf(bytes(16)), 'dids subjectDids initialMembers msgAllowlist seeAllowlist callAllowlist'],
]

const forms = new Map(
  FORMS.flatMap(([form, names]) => names.split(' ').map((name) => [name, form] as const)),
)

const unknown: Form = (_, path) => {
  throw badRequest(`${path} is no field that a store knows`)
}

export const formOf = (name: string): Form => forms.get(name) ?? unknown

/**
 * A store keeps records as they came and hands them back. Without this check, a client that
 * misspells a field or gives it another type would read its own mistake again, and pass every test.
 */
export function checkForms(body: unknown): void {
  record(body, '')
}
