/*
 * Keeps an account's settings and its preferences for single conversations. Both kinds of write
 * must pass checkNewer against what is stored. Each stored preference also takes the next number
 * of a counter on the account, and listing uses those numbers to return just what changed since a
 * device last asked.
 */
import { signed } from '../http/proofs.ts'
import type { Row, SignedCall } from '../http/rows.ts'
import { hexAt, numberAt, recordAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { pageOf } from './paging.ts'
import { checkNewer } from './versions.ts'

function putPref({ account, body }: SignedCall): Json {
  const pref = recordAt(body, 'pref')
  const address = hexAt(pref, 'sessionAddr', 32)
  const stored = account.prefs.get(address)
  // Comes before the counter is raised, so a refused write uses up no number.
  checkNewer(pref, stored)
  // A description that is left out keeps its stored value; the other fields are replaced as a
  // whole.
  const { encryptedGroupDescription = stored?.encryptedGroupDescription } = pref
  // With the counter at 7 this write gets 8, so a list since 7 includes it. Writing the preference
  // again moves it to 9.
  const ownerSeq = String(++account.ownerSeq)
  account.prefs.set(address, { ...pref, encryptedGroupDescription, ownerSeq })
  return {}
}

function listPrefs({ account, body }: SignedCall): Json {
  const since = numberAt(body, 'sinceOwnerSeq')
  const changed = [...account.prefs.values()].filter(({ ownerSeq }) => Number(ownerSeq) > since)
  // pageOf compares keys as text, where 10 would sort before 9. Padding to 16 digits makes that
  // order the numeric one.
  const { items, nextCursor } = pageOf(
    changed.map((pref) => [pref.ownerSeq.padStart(16, '0'), pref]),
    body,
  )
  // maxOwnerSeq is the account's counter, not the last number on this page, so it covers
  // everything only once reachedEnd is true.
  return {
    prefs: items,
    nextCursor,
    reachedEnd: nextCursor === undefined,
    maxOwnerSeq: String(account.ownerSeq),
  }
}

export const settingsRows: readonly Row[] = [
  signed({
    path: '/v1/settings/get',
    signs: 'settings-get:v1 ownerDid timestamp',
    own: 'ownerDid',
    handle: ({ account: { settings } }) => ({ found: settings !== undefined, settings }),
  }),
  signed({
    path: '/v1/settings/put',
    signs: 'settings-put:v1 ownerDid settings.version timestamp',
    own: 'ownerDid',
    once: true,
    handle({ account, body }) {
      const settings = recordAt(body, 'settings')
      checkNewer(settings, account.settings)
      account.settings = settings
      return {}
    },
  }),
  signed({
    path: '/v1/conv-prefs/put',
    // A description that is sent must be signed too, hence the second layout. Without one, the
    // first layout applies and the stored description stays.
    signs: (body) =>
      recordAt(body, 'pref').encryptedGroupDescription === undefined
        ? 'conv-pref-put:v1 ownerDid pref.sessionAddr pref.version timestamp'
        : 'conv-pref-put:v2 ownerDid pref.sessionAddr pref.version timestamp pref.encryptedGroupDescription',
    own: 'ownerDid',
    once: true,
    handle: putPref,
  }),
  signed({
    path: '/v1/conv-prefs/get',
    signs: 'conv-pref-get:v1 ownerDid sessionAddr timestamp',
    own: 'ownerDid',
    handle({ account, body }) {
      const pref = account.prefs.get(hexAt(body, 'sessionAddr', 32))
      return { found: pref !== undefined, pref }
    },
  }),
  signed({
    path: '/v1/conv-prefs/list',
    signs: 'conv-pref-list:v1 ownerDid sinceOwnerSeq timestamp',
    own: 'ownerDid',
    handle: listPrefs,
  }),
]
