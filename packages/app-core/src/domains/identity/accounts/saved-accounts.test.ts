import { describe, expect, it } from 'vitest'
import { createAccounts, createIdentityContext, type SavedIdentity } from './index.ts'

const KEY = 'auth.accounts.v1'
const alice = { did: `did:vq:${'a'.repeat(32)}`, method: 'google', owner: 'a@b.c' } as const
const bob = { did: `did:vq:${'b'.repeat(32)}` }
const carol = { did: `did:vq:${'c'.repeat(32)}` }

/** Storage whose reads and writes fail as long as it is away. */
function storage(list: unknown) {
  const stored: Record<string, unknown> = { [KEY]: list }
  const state = { isAway: false, error: new Error('busy'), stored, writes: 0 }
  const accounts = createAccounts({
    context: createIdentityContext(),
    async kvGet(key) {
      if (state.isAway) throw state.error
      return stored[key] ?? null
    },
    async kvSet(key, value) {
      state.writes++
      if (state.isAway) throw state.error
      stored[key] = value
    },
  })
  return { state, accounts, list: () => stored[KEY] }
}

describe('a list that cannot be read at the start', () => {
  it('is not overwritten, and takes in later what has changed meanwhile', async () => {
    const { state, accounts, list } = storage([alice, bob])
    state.isAway = true
    expect(await accounts.hydrateAccounts(carol)).toEqual([carol])
    await expect(accounts.flushAccounts()).rejects.toThrow('busy')
    expect([list(), state.writes]).toEqual([[alice, bob], 0])

    accounts.removeAccount(bob.did)
    state.isAway = false
    await accounts.flushAccounts()
    expect(list()).toEqual([alice, carol])
    expect(accounts.listAccounts()).toEqual([alice, carol])
  })

  it('is started anew when it is damaged for good', async () => {
    const { state, accounts, list } = storage([alice])
    Object.assign(state, { isAway: true, error: new SyntaxError('no JSON') })
    await accounts.hydrateAccounts(carol)
    state.isAway = false
    await accounts.flushAccounts()
    expect(list()).toEqual([carol])
  })
})

it.each<[string, unknown, SavedIdentity | null, readonly SavedIdentity[], number]>([
  ['as it was', [alice, bob], bob, [alice, bob], 0],
  ['without what is no account', [alice, null, { did: '' }, 'bob'], null, [alice], 0],
  ['with the signed-in account', { length: 1 }, bob, [bob], 1],
])('reads the list %s', async (_, stored, current, expected, writes) => {
  const { state, accounts } = storage(stored)
  expect(await accounts.hydrateAccounts(current)).toEqual(expected)
  await accounts.flushAccounts()
  expect(state.writes - 1).toBe(writes)
})

it('knows an account by its own name, and keeps what a sign-in does not say', async () => {
  const { state, accounts } = storage([alice])
  await accounts.hydrateAccounts(null)
  const did = alice.did.replace('vq', 'vorlink')
  expect(accounts.upsertAccount({ did, method: 'restore', owner: undefined })).toBe('updated')
  expect(accounts.upsertAccount(bob)).toBe('added')
  expect(accounts.listAccounts()).toEqual([{ ...alice, did, method: 'restore' }, bob])
  expect(accounts.firstOtherThan(did)).toEqual(bob)

  await accounts.flushAccounts()
  const { writes } = state
  accounts.removeAccount(carol.did)
  expect(accounts.upsertAccount({ did: '' })).toBe('updated')
  expect(state.writes).toBe(writes)
})
