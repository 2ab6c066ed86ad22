/*
 * Runs the pure merge functions on small contact lists and compares both the resulting list and
 * what counts as written or dropped. The shared contacts below double as input and expected
 * output, so a time of 9 passed as now matches the stranger's addedAt.
 */
import { expect, it } from 'vitest'
import { type Contact, displayContactName } from './contact.ts'
import { sortByLastSeen } from './last-seen.ts'
import { importRemote, reconcileBlocks, reconcileSocial } from './merge.ts'

const ANNE = 'did:vq:a0'
const BOB = 'did:vq:b0'
const friend: Contact = { did: ANNE, state: 'single', remark: 'Annie', remarkAt: 5, addedAt: 1 }
const blocked: Contact = { ...friend, state: 'blocked', prevState: 'single' }
const stranger: Contact = { did: BOB, state: 'blocked', prevState: 'stranger', addedAt: 9 }

// The names are tried in turn: trimmed remark, nickname, username, and last a shortened DID. A
// remark of blanks counts as none.
it.each([
  [{ remark: ' Annie ', nickname: 'Anne' }, 'Annie'],
  [{ remark: ' ', nickname: 'Anne' }, 'Anne'],
  [{ username: 'anne' }, '@anne'],
  [{}, '012…789'],
])('calls a contact with %j %s', (names, name) => {
  expect(
    displayContactName({ did: 'did:vq:0123456789', state: 'single', addedAt: 1, ...names }),
  ).toBe(name)
})

// The last number is written plus dropped. The upper-case DID must still match its contact, and
// toEqual lets a cleared prevState pass as an absent one.
it.each([
  ['nobody changes', [friend, stranger], [BOB], [friend, stranger], 0],
  ['a contact is blocked', [friend], [ANNE.toUpperCase()], [blocked], 1],
  ['a contact is unblocked', [blocked], [], [friend], 1],
  ['a stranger is blocked', [friend], [BOB], [friend, stranger], 1],
  ['a stranger is unblocked', [friend, stranger], [], [friend], 1],
])('takes the block list over: %s', (_, before, dids, after, changes) => {
  const { contacts, written, dropped } = reconcileBlocks(before, dids, 9)
  expect([contacts, written.length + dropped.length]).toEqual([after, changes])
})

// Anne's row says blocked, yet she stays single because the block list is empty. Her remark's time
// of 5 is no later than the one here, so nothing changes.
it('takes contacts and blocks of the store over, and only the block list blocks', () => {
  const rows = [
    { did: ANNE, state: 'blocked', remark: 'older', remarkAt: 5 },
    { did: 'did:vq:c0', state: 'single' },
  ] as const
  const carol = { did: 'did:vq:c0', state: 'single', addedAt: 9 }
  const merged = reconcileSocial([friend, stranger], rows, [], 9)
  expect(merged).toEqual({ contacts: [friend, carol], written: [carol], dropped: [stranger] })
  // Identity matters beyond equality: a fresh copy would count as written.
  expect(merged.contacts[0]).toBe(friend)
  expect(reconcileSocial([friend], rows, [ANNE, BOB], 9).contacts).toEqual([
    blocked,
    carol,
    stranger,
  ])
})

// Equal times keep the remark that is here, so 5 against 5 changes nothing and 6 wins.
it.each([
  ['an older remark', { remark: 'x', remarkAt: 5 }, { remark: 'Annie', remarkAt: 5 }],
  ['a later one', { remark: 'x', remarkAt: 6 }, { remark: 'x', remarkAt: 6 }],
  ['one that was taken away', { remarkAt: 6 }, { remark: undefined, remarkAt: 6 }],
])('imports %s', (_, remote, own) => {
  const { contacts } = importRemote(
    [friend, stranger],
    [{ did: ANNE, state: 'single', ...remote }],
    9,
  )
  // Anne was first and now follows the stranger, since an imported contact moves to the end.
  expect(contacts).toEqual([stranger, { ...friend, ...own }])
})

// Key 3 is online but hides it, so it falls behind yesterday's 4. Keys 2 and 1 tie on time, and
// the Chinese collation puts 李 before 王.
it('sorts by who was seen last, then by who wrote last', () => {
  const online = { coarse: 'online', visible: true } as const
  const yesterday = { coarse: 'yesterday', visible: true } as const
  const subjects = [
    { key: '1', name: '王', lastTs: 5 },
    { key: '2', name: '李', lastTs: 5 },
    { key: '3', name: 'hides it', lastTs: 9, presence: { ...online, visible: false } },
    { key: '4', name: 'yesterday', lastTs: 99, presence: yesterday },
    { key: '5', name: 'online', presence: online },
  ]
  expect(sortByLastSeen(subjects, (subject) => subject).map(({ key }) => key)).toEqual([...'54321'])
})
