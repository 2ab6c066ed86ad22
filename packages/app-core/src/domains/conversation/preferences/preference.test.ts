/*
 * Checks the pure rules of conversation preferences: how a conversation gets its id, when a mute
 * holds, how the list is ordered, what a draft keeps, and how records of other devices and of
 * earlier builds are taken over. Expected ids are computed here with Node's own hash,
 * independently of the code under test. Many cases are tables whose rows carry input and expected
 * result.
 */
import { createHash } from 'node:crypto'
import { expect, it } from 'vitest'
import { mergeRemote, planMuteMigration } from './merge.ts'
import {
  comparePrefForList,
  defaultPref,
  hasMentionOfMe,
  isMutedNow,
  lastActiveAtOf,
  makeDraft,
  restoreDraft,
} from './preference.ts'
import { directSessionId, sessionIdOf } from './session-id.ts'

const ALICE = 'a1'.repeat(16)
const BOB = 'B0'.repeat(16)
/**
 * Hashes the raw bytes one after the other, not their hex text.
 */
const sha256 = (...parts: Buffer[]) =>
  createHash('sha256').update(Buffer.concat(parts)).digest('hex')
/**
 * Alice's bytes come first whoever is asking, because both sides must arrive at the same id.
 */
const between = sha256(Buffer.from(ALICE, 'hex'), Buffer.from(BOB, 'hex'))
const ofGroup = sha256(Buffer.from('group'), Buffer.from(BOB, 'hex'))

it('names a conversation alike on both sides', () => {
  // One party is given as a full DID and the other as a bare key, and the letter case differs
  // between the two calls; none of it may change the id.
  expect(directSessionId(`did:vq:${BOB}`, ALICE)).toBe(between)
  expect(directSessionId(ALICE, `did:vorlink:${BOB.toLowerCase()}`)).toBe(between)
})

// A group has its id even when nobody is signed in, while a direct chat needs both parties.
it.each([
  ['a chat', { did: BOB }, ALICE, between],
  ['a chat of nobody', { did: BOB }, null, null],
  ['a chat with nobody', { did: '' }, ALICE, null],
  ['a group', { did: '', kind: 'group' as const, groupId: BOB }, null, ofGroup],
  ['a group without an id', { did: '', kind: 'privacy' as const }, ALICE, null],
])('names %s', (_, conversation, self, id) => {
  expect(sessionIdOf(conversation, self)).toBe(id)
})

// The end itself no longer belongs to the mute: with `muteUntil` 5 it holds at 4 and is over at 5.
// An end without the flag mutes nothing.
it.each([
  [{ muted: false, muteUntil: 9 }, 5, false],
  [{ muted: true }, 5, true],
  [{ muted: true, muteUntil: 5 }, 4, true],
  [{ muted: true, muteUntil: 5 }, 5, false],
])('holds %j at %i for muted: %s', (pref, now, muted) => {
  expect(isMutedNow(pref, now)).toBe(muted)
})

it('lists by pins, by the time of the pin, and by what happened last', () => {
  const entry = (name: string, lastActiveAt: number, pinnedAt?: number) => ({
    name,
    lastActiveAt,
    pref: { ...defaultPref(name), pinned: pinnedAt !== undefined, pinnedAt },
  })
  // The pin at 11 goes before the two at 10, which are told apart by their activity, 50 before 2.
  // The busiest entry, at 99, still comes after every pinned one.
  const list = [
    entry('quiet', 1),
    entry('busy', 99),
    entry('pinned first', 50, 10),
    entry('pinned last', 1, 11),
    entry('pinned first, quieter', 2, 10),
  ]
  expect(list.sort(comparePrefForList).map(({ name }) => name)).toEqual([
    'pinned last',
    'pinned first',
    'pinned first, quieter',
    'busy',
    'quiet',
  ])
})

it('keeps a draft as it was typed, and none of blanks', () => {
  expect(makeDraft(' \n', { now: 5 })).toBeUndefined()
  const draft = makeDraft(' hi ', { now: 5, mentions: [], replyToMessageId: 'm1' })
  // An empty list of mentions is left out of the draft and comes back as an empty list when it is
  // restored.
  expect(draft).toEqual({ text: ' hi ', replyToMessageId: 'm1', updatedAt: 5 })
  expect(restoreDraft(draft)).toEqual({ text: ' hi ', mentions: [], replyToMessageId: 'm1' })
  expect([
    lastActiveAtOf(draft, 4),
    lastActiveAtOf(draft, 6),
    lastActiveAtOf(undefined, 4),
  ]).toEqual([5, 6, 4])
})

it('looks for mentions where somebody else has written', () => {
  const row = { id: 'm1', fromMe: false, text: '@me', ts: 1 }
  const test = (text: string) => text === '@me'
  expect(hasMentionOfMe([row], test)).toBe(true)
  // Each row differs from the matching one in a single field, so each condition must rule it out
  // alone.
  const others = [
    { fromMe: true },
    { system: true },
    { undecryptable: true },
    { text: 'hi' },
  ] as const
  expect(
    hasMentionOfMe(
      others.map((more) => ({ ...row, ...more })),
      test,
    ),
  ).toBe(false)
})

// The remote record has version 3. Against a local 4 or 3 it is skipped, against 2 it is applied.
it.each([
  ['an older record', 4, undefined],
  ['another one of the same version', 3, undefined],
  ['a newer one', 2, { pinned: true, pinnedAt: 7, muted: true, readWatermark: 80, version: 3 }],
])('takes %s of another device', (_, version, taken) => {
  const draft = { text: 'hi', updatedAt: 1 }
  // The local read mark of 80 outlasts the remote 60, and `hidden` and the draft stay. The remote
  // `muteUntil` of 0 replaces the 9 as an absent end.
  const own = { muteUntil: 9, readWatermark: 80, hidden: true, draft }
  const local = { ...defaultPref('s'), ...own, version }
  const remote = {
    ...defaultPref('s'),
    pinned: true,
    pinnedAt: 7,
    muted: true,
    muteUntil: 0,
    readWatermark: 60,
    version: 3,
  }
  const merged = mergeRemote(local, remote, defaultPref('s'))
  expect(merged.action).toBe(taken ? 'apply' : 'skip')
  if (merged.action === 'apply') {
    expect(merged.pref).toEqual({ ...local, ...taken, muteUntil: undefined })
  }
})

it('carries each mute of earlier builds over once', () => {
  // Of these, `a` counts once though it is there twice, `b` is muted already, `c` was not muted,
  // and the one without an id is dropped.
  const legacy = ['a', 'b', 'a', null].map((sessionId) => ({ sessionId, muted: true }))
  const plan = planMuteMigration([...legacy, { sessionId: 'c', muted: false }], (id) => id === 'b')
  expect(plan).toEqual({ toMute: ['a'], alreadyMuted: 1 })
})
