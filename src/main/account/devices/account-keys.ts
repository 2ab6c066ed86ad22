import { canonicalDid, didKey } from '@quorl/app-core/lib'
import type { Kv } from '@quorl/app-core/storage'

/**
 * What begins with one of these and the account's name is the account's. Other accounts have keys
 * that name it too, as somebody whom they know: those stay.
 */
export const GROUP_SECRETS = [
  'ann-key.',
  'ann-seen.',
  'group-lent-keys.',
  'group-note.',
  'groupkeys.',
  'priv-invite-link.',
  'priv-invitever.',
  'privgk-owner.',
  'privgk.',
]
export const PRIVACY_LEAVES = ['privgk-admissions.', 'privgk-leaves.']
export const PREFERENCES = [
  'call.terminals.v1:',
  'chat.invite_card_status.v1.',
  'chat.invite_card_used.v1.',
  'conference-answers:v1:',
  'gkrecover.requests.v1.',
  'gkrecover.since.',
  'group-avatars.',
  'group-key-times.v1.',
  'group-leave-times.v1.',
  'group-mute-times.v1.',
  'group-silenced.v1.',
  'group-visible-from.v1.',
  'group.announcedJoin.v1.',
  'group.keyDebts.v1.',
  'group.ownRemoval.v1.',
  'my-profile.',
  'privacy-key-step.',
  'stranger-banner.',
]
/** Followed by the address of each conversation of the account. */
const CURSORS = 'chat.cursor.v1.'
const PULLS = [CURSORS, 'chat.held.v1.', 'chat.poisonrun.v1.']

/** Where all accounts' peers have their stores, which is found again. It tells whom somebody knew. */
export const ROUTES = 'swarm.route.v1.'

/** Belongs to a conversation, and so to every account that has it. */
const BY_ADDRESS = ['chat.hlc.v1.', 'push.devtag.v1.']

/** Some write the name in full. */
const namesOf = (did: string): string[] => [didKey(did), canonicalDid(did)]

export const ownedBy = (did: string, prefixes: readonly string[]): string[] =>
  prefixes.flatMap((prefix) => namesOf(did).map((name) => prefix + name))

export const keysIn = async (
  store: Pick<Kv, 'keysWithPrefix'>,
  prefixes: readonly string[],
): Promise<string[]> => (await Promise.all(prefixes.map(store.keysWithPrefix))).flat()

/** By the keys that are there, whether the database can still be opened or not. */
export async function groupIdsOf(
  secrets: Pick<Kv, 'keysWithPrefix'>,
  did: string,
): Promise<string[]> {
  const keys = await keysIn(secrets, ownedBy(did, GROUP_SECRETS))
  return [...new Set(keys.map((key) => key.slice(key.lastIndexOf('.') + 1)))]
}

/** How far the account has read its conversations. */
export const pullKeys = (kv: Kv, did: string): Promise<string[]> =>
  keysIn(
    kv,
    PULLS.map((prefix) => `${prefix}${didKey(did)}.`),
  )

/** What no other account needs of the conversations that this one has. */
export async function conversationKeys(kv: Kv, did: string): Promise<string[]> {
  const cursors = await kv.keysWithPrefix(CURSORS)
  const isOwn = (key: string) => key.startsWith(`${CURSORS}${didKey(did)}.`)
  const addressOf = (key: string) => key.slice(key.lastIndexOf('.') + 1)
  const ofOthers = new Set(cursors.filter((key) => !isOwn(key)).map(addressOf))
  return cursors
    .filter(isOwn)
    .map(addressOf)
    .filter((address) => !ofOthers.has(address))
    .flatMap((address) => BY_ADDRESS.map((prefix) => prefix + address))
}
