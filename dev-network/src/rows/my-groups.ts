/*
 * Keeps an index of groups on each account, with normal and privacy entries side by side in one
 * map. Upserting, listing and deleting share the key form of keyOf, so a groupId can stand once
 * under each kind. Each upsert raises the entry's rev, and a delete goes through only with the rev
 * that is stored.
 */
import { signed } from '../http/proofs.ts'
import type { Row } from '../http/rows.ts'
import { didAt, hexAt, numberAt, recordAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { badRequest, Refusal } from '../lib/refusal.ts'
import { pageOf } from './paging.ts'

const KINDS = ['normal', 'privacy'] as const

const keyOf = (kind: (typeof KINDS)[number], entry: Json): string =>
  `${kind}|${hexAt(entry, 'groupId', 16)}`

/** Which of the two kinds of entry a body holds. */
function kindIn(body: Json): (typeof KINDS)[number] {
  // A body that holds both kinds counts as normal, the first in the list.
  const kind = KINDS.find((name) => body[name] !== undefined)
  if (!kind) throw badRequest('no entry')
  return kind
}

/** By which the account's devices find its groups. */
export const myGroupRows: readonly Row[] = [
  signed({
    path: '/v1/my-groups/upsert',
    home: 'grant.did',
    // The kind is part of the signed paths: a body with privacy signs privacy.ownerDid and
    // privacy.groupId.
    signs: (body) =>
      `my-group-upsert:v1 ${kindIn(body)}.ownerDid ${kindIn(body)}.groupId timestamp`,
    once: true,
    handle({ account: { myGroups }, body, did }) {
      const kind = kindIn(body)
      const entry = recordAt(body, kind)
      // The signature only shows who asks, so the owner inside the entry has to be compared as
      // well.
      if (didAt(entry, 'ownerDid') !== did)
        throw new Refusal(403, 'ERR_FORBIDDEN', 'an entry of another account')
      const stored = myGroups.get(keyOf(kind, entry))
      // An upsert replaces the whole entry, except that these two fields keep their stored values
      // when left out.
      const { joinedAt = stored?.joinedAt, myGkEnc = stored?.myGkEnc } = entry
      const rev = String(Number(stored?.rev ?? 0) + 1)
      // The rev is spread last, so one sent by the client has no effect: the first write gives 1,
      // the next 2.
      myGroups.set(keyOf(kind, entry), { ...entry, joinedAt, myGkEnc, rev })
      return {}
    },
  }),
  signed({
    path: '/v1/my-groups/list',
    signs: 'my-group-list:v1 ownerDid timestamp',
    own: 'ownerDid',
    handle({ account: { myGroups }, body }) {
      const { items, nextCursor } = pageOf(
        [...myGroups].map(([key, entry]) => [key, { key, entry }]),
        body,
      )
      // The page is cut across both kinds together, and normal keys sort before privacy ones, so
      // either list can be empty on a page.
      const [normal, privacy] = KINDS.map((kind) =>
        items.filter(({ key }) => key.startsWith(kind)).map(({ entry }) => entry),
      )
      return { normal, privacy, nextCursor }
    },
  }),
  signed({
    path: '/v1/my-groups/delete',
    signs: 'my-group-delete:v1 ownerDid groupId groupType expectRev timestamp',
    own: 'ownerDid',
    once: true,
    handle({ account: { myGroups }, body }) {
      const kind = KINDS.find((name) => body.groupType === `GROUP_TYPE_${name.toUpperCase()}`)
      if (!kind) throw badRequest('no type of group')
      const key = keyOf(kind, body)
      // Without a stored entry the rev is undefined and matches nothing, so the answer is deleted:
      // false and not an error.
      const asRead = myGroups.get(key)?.rev === String(numberAt(body, 'expectRev'))
      return { deleted: asRead && myGroups.delete(key) }
    },
  }),
]
