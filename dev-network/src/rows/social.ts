/*
 * Answers the calls on presence, profiles, relations, blocks and privacy, one row for each path.
 * Rows that write, and those that read something private, are wrapped in `signed` and get the
 * account or the caller's DID with the body. Profile reads are plain rows with an `answer`, open
 * to unsigned calls. Handlers change the account in place, so what one row stores is what the
 * others and `permits` read next: a written edge, for example, decides about presence and takes
 * its peer off the list of strangers.
 */
import { isDeepStrictEqual } from 'node:util'
import { signed } from '../http/proofs.ts'
import type { Call, Row, SignedCall } from '../http/rows.ts'
import { base64, didBytes } from '../lib/bytes.ts'
import { didAt, didsAt, recordAt, textAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { badRequest } from '../lib/refusal.ts'
import type { State } from '../state.ts'
import { permits } from '../store/admission.ts'
import { usernameOf } from './names.ts'
import { pageOf } from './paging.ts'
import { checkNewer } from './versions.ts'

const MOST_IN_BATCH = 500
const RELATIONS = ['RELATION_STATE_SINGLE', 'RELATION_STATE_BLOCKED']

/**
 * Exactly 500 pass. With 501 the whole call is refused before any account is looked up.
 */
function batch(body: Json, path: string): string[] {
  const dids = didsAt(body, path)
  if (dids.length > MOST_IN_BATCH) {
    throw badRequest(`more than ${MOST_IN_BATCH} at once`)
  }
  return dids
}

function presenceOf(state: State, subject: string, viewer: string): Json {
  const account = state.accounts.get(subject)
  // The subject sees itself without `permits`, which could otherwise look for an edge from the
  // account to itself.
  const visible =
    account !== undefined &&
    (subject === viewer || permits(account, 'whoCanSee', 'seeAllowlist', viewer))
  // `||` and not `??`, because the left side is `false` for a hidden or unknown subject, and that
  // must not go out as `coarseSeen`. Both cases give the same answer, so a viewer cannot tell them
  // apart.
  const coarseSeen = (visible && account.presence?.coarseSeen) || 'COARSE_SEEN_UNSPECIFIED'
  return { coarseSeen, visible }
}

function profileOf({ state }: Call, did: string): Json {
  const profile = state.accounts.get(did)?.profile
  return {
    found: profile !== undefined,
    profile: profile && { ...profile, username: usernameOf(state, did) },
  }
}

function writeEdge({ body, account, now }: SignedCall): Json {
  if (!RELATIONS.includes(textAt(body, 'edge.state'))) throw badRequest('no relation')
  const edge = { ...recordAt(body, 'edge'), updatedAt: String(now) }
  // A second edge for the same peer replaces the first one whole. Its `updatedAt` is the time of
  // this call, whatever the client sent under that name.
  account.edges.set(didAt(edge, 'peerDid'), edge)
  return { updatedAt: edge.updatedAt }
}

export const socialRows: readonly Row[] = [
  signed({
    path: '/v1/presence/put',
    signs: 'presence-put:v1 presence.subjectDid presence.coarseSeen',
    own: 'presence.subjectDid',
    handle({ account, body, now }) {
      account.presence = recordAt(body, 'presence')
      return { updatedAt: String(now) }
    },
  }),
  signed({
    path: '/v1/presence/get',
    home: 'subjectDid',
    signs: 'presence-get:v1 subjectDid timestamp',
    handle: ({ state, body, did }) => presenceOf(state, didAt(body, 'subjectDid'), did),
  }),
  signed({
    path: '/v1/presence/batch-get',
    home: 'subjectDids[]',
    signs: 'presence-batch-get:v1 subjectDids[] timestamp',
    handle: ({ state, body, did }) => ({
      views: batch(body, 'subjectDids').map((subject) => ({
        subjectDid: base64(didBytes(subject)),
        ...presenceOf(state, subject, did),
      })),
    }),
  }),
  {
    path: '/v1/profile/get',
    home: 'did',
    answer: (call) => profileOf(call, didAt(call.body, 'did')),
  },
  {
    path: '/v1/profile/batch-get',
    home: 'dids[]',
    answer: (call) => ({
      views: batch(call.body, 'dids').map((did) => ({
        did: base64(didBytes(did)),
        ...profileOf(call, did),
      })),
    }),
  },
  signed({
    path: '/v1/profile/put',
    signs: 'profile-put:v1 profile.did profile.version',
    own: 'profile.did',
    handle({ account, body }) {
      // A new profile that leaves out `avatarUrl` keeps the stored one, while every other field
      // left out is gone. Stored `{version: 3, avatarUrl: 'a'}` and a sent `{version: 4}` give
      // `{avatarUrl: 'a', version: 4}`.
      const { avatarUrl } = account.profile ?? {}
      const next = { ...(avatarUrl !== undefined && { avatarUrl }), ...recordAt(body, 'profile') }
      // It is signed without a time, so one that comes again after a lost reply is not remembered.
      if (!isDeepStrictEqual(next, account.profile)) checkNewer(next, account.profile)
      account.profile = next
      return {}
    },
  }),
  signed({
    path: '/v1/relations/upsert',
    signs: 'relation-upsert:v1 edge.ownerDid edge.peerDid edge.state',
    own: 'edge.ownerDid',
    handle: writeEdge,
  }),
  signed({
    path: '/v1/relations/list',
    signs: 'relations-list:v1 ownerDid timestamp',
    own: 'ownerDid',
    handle({ account, body }) {
      const { items, nextCursor } = pageOf(account.edges, body)
      return { edges: items, nextCursor }
    },
  }),
  signed({
    path: '/v1/relations/remove',
    signs: 'relation-remove:v1 ownerDid peerDid timestamp',
    own: 'ownerDid',
    once: true,
    handle({ account, body }) {
      account.edges.delete(didAt(body, 'peerDid'))
      return {}
    },
  }),
  signed({
    path: '/v1/relations/stranger',
    signs: 'relations-stranger:v1 did timestamp',
    own: 'did',
    // The set itself stays as it is: any edge, even a blocked one, hides the peer here, and
    // removing that edge brings the peer back.
    handle: ({ account: { strangers, edges } }) => ({
      strangerList: [...strangers]
        .filter((did) => !edges.has(did))
        .map((did) => base64(didBytes(did))),
    }),
  }),
  signed({
    path: '/v1/blocks/put',
    signs: 'block-put:v1 entry.ownerDid entry.blockedDid',
    own: 'entry.ownerDid',
    handle({ account: { blocks }, body, now }) {
      const blocked = didAt(body, 'entry.blockedDid')
      // The first time stands. Blocked at 1000 and again at 5000, the answer is "1000" both times.
      const createdAt = blocks.get(blocked) ?? now
      blocks.set(blocked, createdAt)
      return { createdAt: String(createdAt) }
    },
  }),
  signed({
    path: '/v1/blocks/remove',
    signs: 'block-remove:v1 ownerDid blockedDid',
    own: 'ownerDid',
    handle({ account, body }) {
      account.blocks.delete(didAt(body, 'blockedDid'))
      return {}
    },
  }),
  signed({
    path: '/v1/blocks/list',
    signs: 'blocks-list:v1 ownerDid timestamp',
    own: 'ownerDid',
    handle({ account, body }) {
      // Pairs of DID and entry, the same shape in which the map of edges reaches `pageOf`.
      const entries = [...account.blocks].map(([did, createdAt]) => {
        const entry = { blockedDid: base64(didBytes(did)), createdAt: String(createdAt) }
        return [did, entry] as const
      })
      const { items, nextCursor } = pageOf(entries, body)
      return { entries: items, nextCursor }
    },
  }),
  signed({
    path: '/v1/privacy/put',
    signs: 'privacy-put:v1 prefs.ownerDid prefs.version',
    own: 'prefs.ownerDid',
    handle({ account, body }) {
      const prefs = recordAt(body, 'prefs')
      // Unlike a profile, an equal repeat is refused here: version 3 after 3 gets a 412. The
      // record is then replaced whole, so a scope left out falls back to contacts in `permits`.
      checkNewer(prefs, account.privacy)
      account.privacy = prefs
      return { version: prefs.version }
    },
  }),
  signed({
    path: '/v1/privacy/get',
    signs: 'privacy-get:v1 ownerDid timestamp',
    own: 'ownerDid',
    handle: ({ account: { privacy } }) => ({ found: privacy !== undefined, prefs: privacy }),
  }),
]
