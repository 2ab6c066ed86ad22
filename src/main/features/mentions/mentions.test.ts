/*
 * Checks how mentions are kept in drafts, found among unread messages and marked in a text. A
 * small lease built from a prefix and a member list plays the handle of an open group, and
 * swapping it under the same draft mentions plays a thread that is opened again. Messages are
 * framed and parsed by the functions of the wire format, so that starts and ends are counted as in
 * real ones.
 */
import { frameMention, MENTION_ALL, parseMention } from '@quorl/app-core/domains/message/chat/wire'
import { expect, it } from 'vitest'
import { createDraftMentions, everyoneLabel, type MentionHandle } from './index.ts'
import { createMentionSpanProjection, latestUnreadMention } from './mention-spans.ts'

const didOf = (digit: string) => `did:vq:${digit.repeat(32)}`
const [ALICE, BOB, CAROL] = ['a', 'b', 'c'].map(didOf)

/** A lease whose keys are good for those who are still in the group. */
function lease(prefix: string, members: Readonly<Record<string, string>>): MentionHandle {
  return {
    resolve(key) {
      const label = key.slice(prefix.length)
      return key.startsWith(prefix) && members[label] ? { did: members[label], label } : undefined
    },
    restore: (did, label) =>
      label.startsWith('@') && Object.values(members).includes(did) ? prefix + label : undefined,
    outward: ({ label }) => label,
  }
}

it('keeps whom a draft names from one lease to the next, and leaves out who is gone', () => {
  let handle = lease('1', { '@bob': BOB, '@carol': CAROL })
  const mentions = createDraftMentions(() => handle)
  const text = ' @bob, @carol and @dave '
  const saved = mentions.encode({
    action: 'set-group-text',
    text,
    mentions: [
      { key: '1@carol', start: 7, end: 13 },
      { key: '1@bob', start: 1, end: 5 },
      { key: '1@bob', start: 2, end: 6 }, // overlaps
      { key: '1@bob', start: 18, end: 23 }, // says somebody else
      { key: 'unknown', start: 18, end: 23 },
    ],
  })
  expect(saved).toEqual([JSON.stringify([BOB, 1, 5]), JSON.stringify([CAROL, 7, 13])])

  expect(mentions.moved(saved, 3)).toEqual([
    JSON.stringify([BOB, 4, 8]),
    JSON.stringify([CAROL, 10, 16]),
  ])

  handle = lease('2', { '@carol': CAROL })
  expect(parseMention(mentions.frame(text, ['damaged', '[1,2,3]', ...saved]))).toEqual({
    text,
    mentions: [{ did: CAROL, start: 7, end: 13 }],
    all: false,
  })
  // Nor does what the user calls them reach the others.
  handle = { ...lease('3', {}), outward: ({ did }) => `@${did.at(-1)}` }
  expect(mentions.frame(text, saved)).toBe('@b, @c and @dave')
})

it.each([
  ['en-GB', 'Everyone'],
  [undefined, '所有人'],
  ['xx', '所有人'],
])('calls everybody in %s what the page calls them', (language, label) => {
  expect(everyoneLabel(language)).toBe(label)
})

const row = (id: string, text: string, more = {}) => ({ id, text, ts: 5, fromMe: false, ...more })
/**
 * The text is one "@" for each DID, so the mention at index 2 runs from 2 to 3.
 */
const naming = (...dids: string[]) =>
  frameMention(
    '@'.repeat(dids.length),
    dids.map((did, start) => ({ did, start, end: start + 1 })),
  )

it('finds the newest unread message that names the account', () => {
  // Capital digits after the prefix: the same member must be found whatever the case.
  const me = naming(ALICE.toUpperCase().replace('DID:VQ:', 'did:vq:'))
  const messages = [
    row('old', me, { ts: 1 }),
    row('first', me),
    row('all', naming(MENTION_ALL)),
    row('own', me, { fromMe: true }),
    row('notice', me, { system: true }),
    row('other', naming(BOB)),
  ]
  const group = { id: 'g', did: '', unread: 0, messages, lastReadTs: 1 }
  // "old" has the time 1, which is not above lastReadTs. The rows after "all" are the account's
  // own, a system notice, and one that names Bob.
  expect(latestUnreadMention({ ...group, kind: 'group' }, ALICE)).toBe('all')
  expect(latestUnreadMention({ ...group, kind: 'direct' }, ALICE)).toBeUndefined()
  expect(latestUnreadMention({ ...group, kind: 'group' }, undefined)).toBeUndefined()
  const key = 'f'.repeat(64)
  const secret = [row('key', naming(key.toUpperCase())), row('all', naming(MENTION_ALL))]
  // The newer row names everybody, which counts in a plain group but not in a privacy group.
  expect(latestUnreadMention({ ...group, messages: secret, kind: 'privacy' }, key)).toBe('key')
})

it('marks those in a text who are in the group', () => {
  const text = naming(MENTION_ALL, ALICE, BOB, CAROL)
  const targets = (known?: readonly string[]) =>
    createMentionSpanProjection('group', { self: ALICE, members: () => known })(text)?.map(
      ({ start, target }) => [start, target],
    )
  expect(targets([ALICE, BOB])).toEqual([
    [0, 'all'],
    [1, 'me'],
    [2, 'other'],
  ])
  // Without a member list the account still knows itself, so only Bob and Carol go unmarked.
  expect(targets()).toEqual([
    [0, 'all'],
    [1, 'me'],
  ])
  // An empty list is an answer, unlike a missing one: not even the account itself is marked.
  expect(targets([])).toEqual([[0, 'all']])
})
