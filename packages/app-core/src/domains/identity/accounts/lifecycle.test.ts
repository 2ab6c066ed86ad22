/*
 * Tests the lifecycle on its own, with the ports faked by `signedIn`. That helper takes the saved
 * accounts, the last of which is signed in, and replacements for single ports. `stored` shows what
 * has been written, and `log` the port calls in order, each with the first letter of the account's
 * identifier, as in `unbind b`. Many tests make one port fail or answer late and check what is
 * left afterwards.
 */
import { setImmediate } from 'node:timers/promises'
import { describe, expect, it } from 'vitest'
import type { SavedIdentity } from './index.ts'
import { signedIn } from './testing/signed-in.ts'

const alice: SavedIdentity = { did: `did:vq:${'a'.repeat(32)}`, method: 'google' }
const bob: SavedIdentity = {
  did: `did:vq:${'b'.repeat(32)}`,
  method: 'wallet',
  creationChain: 'BSC',
}
const carol: SavedIdentity = { did: `did:vq:${'c'.repeat(32)}`, method: 'apple' }

/**
 * Written out here, so that the tests fail if the lifecycle begins to store under other keys.
 */
const IDENTITY = 'auth.identity.v1'
const SESSION = 'auth.session.v1'

// A Google login loses the chain it was given, a wallet login without one gets `BSC` from the
// saved account, and a login without a method counts as `restore`.
it.each<[string, SavedIdentity, object]>([
  ['a chain that its login has none of', { ...alice, creationChain: 'ETH' }, alice],
  ['the chain that is known of the wallet', { did: bob.did, method: 'wallet' }, bob],
  ['no method', { did: carol.did }, { did: carol.did, method: 'restore' }],
])('signs in an account with %s', async (_, account, expected) => {
  const { lifecycle, stored, context } = await signedIn([bob])
  lifecycle.login(account)
  await setImmediate() // the writes follow in the background
  expect(JSON.parse(JSON.stringify(stored.get(IDENTITY)))).toEqual(expected)
  expect(context.auth()).toMatchObject({ loggedIn: true, ...expected })
})

it.each([
  ['signing out', 'signOutCurrentIdentity', { kind: 'push-unbind-failed' }],
  ['switching', 'switchIdentity', 'push-unbind-failed'],
  ['removing', 'removeIdentity', 'push-unbind-failed'],
] as const)(
  'changes nothing by %s while its messages would still arrive',
  async (_, name, answer) => {
    // `retry` means that the registration is still in place, so every one of these operations has
    // to stop there.
    const { lifecycle, stored, context, accounts } = await signedIn([alice, bob], {
      unbind: async () => 'retry',
    })
    // `stored` goes on changing with the lifecycle, so only a copy can show that nothing was
    // written.
    const before = structuredClone(stored)
    // Switching has to aim at alice, because bob is signed in and would get `same`.
    const target = name === 'removeIdentity' ? bob.did : alice.did
    expect(await lifecycle[name](target)).toEqual(answer)
    expect([context.currentIdentity(), stored]).toEqual([bob.did, before])
    expect(accounts.listAccounts()).toHaveLength(2)
  },
)

it('stays signed in when the device cannot be suspended', async () => {
  const { lifecycle, stored, context } = await signedIn([alice], {
    // Suspending fails before the session flag is removed, so a restart would still find alice
    // signed in.
    suspend: () => Promise.reject(new Error('disk')),
  })
  await expect(lifecycle.signOutCurrentIdentity()).rejects.toThrow('disk')
  expect([context.currentIdentity(), stored.get(SESSION)]).toEqual([alice.did, true])
})

it('stays signed out after a sign-in that was still being stored', async () => {
  const { lifecycle, stored } = await signedIn([alice])
  lifecycle.login(bob)
  // `login` has returned but its writes are still to come; they must not put the session flag back
  // after this.
  lifecycle.logout()
  await setImmediate()
  expect(stored.has(SESSION)).toBe(false)
})

it('passes over accounts without a device when it signs out', async () => {
  const { lifecycle, accounts } = await signedIn([alice, bob, carol], {
    activate: async (did: string) => did === bob.did,
  })
  expect(await lifecycle.signOutCurrentIdentity()).toEqual({ kind: 'switched', did: bob.did })
  // Carol has signed out, and alice was tried but has no device here. Both are gone from the list.
  expect(accounts.listAccounts()).toEqual([bob])
})

it.each(['signOutRemovedDevice', 'signOutRevokedAccount'] as const)(
  'lets %s do nothing to an account that has signed in again since',
  async (name) => {
    const { lifecycle, context, log } = await signedIn([alice])
    // The generation is read before alice signs in again. Her DID is the same before and after, so
    // only the generation can tell the two sign-ins apart.
    const signingOut = lifecycle[name](alice.did, context.authGeneration())
    lifecycle.login(alice)
    expect([await signingOut, context.auth().did]).toEqual(['stale', alice.did])
    expect(log).not.toContain('clearForDid a')
  },
)

it('stays with its account when the one to switch to has no device', async () => {
  const { lifecycle, context, log } = await signedIn([alice, bob], { activate: async () => false })
  expect(await lifecycle.switchIdentity(alice.did)).toBe('no-session')
  // Bob's push is released before alice's device is tried, so the failure has to bind it again.
  // His own device is never suspended.
  expect([context.currentIdentity(), log]).toEqual([bob.did, ['unbind b', 'activate a', 'bind b']])
})

describe('removing an account', () => {
  it('goes on past every step that fails', async () => {
    const { lifecycle, log, accounts } = await signedIn([alice, bob], {
      listGroupIds: async () => ['g1', 'g2'],
      // Fails for both groups, yet the log below shows that the rest of each group and all later
      // steps still run.
      clearGk: () => Promise.reject(new Error('busy')),
    })
    expect(await lifecycle.removeIdentity(alice.did)).toBe('ok')
    // The group ids are asked for before anything is deleted, since the clearing of each group
    // needs its id.
    expect(log).toEqual([
      'unbind a',
      'listGroupIds a',
      ...['g1', 'g2'].flatMap((group) => [
        `clearGroupKeyRing a ${group}`,
        `clearGk a ${group}`,
        `clearPrivacyInviteVer a ${group}`,
      ]),
      'clearRemarkPdk a',
      'clearPrivacyLeaves a',
      'clearWalletIdentity a',
      'clearTwoFactor a',
      'clearAccountScopedMemory a',
      'clearForDid a',
      'clearCursors a',
      'deleteAccountDb a',
      'removeAvatarFiles a',
    ])
    expect(accounts.listAccounts()).toEqual([bob])
  })

  it('keeps its device while something of it is known to be left', async () => {
    const { lifecycle, log, accounts } = await signedIn([alice, bob], {
      clearAccountScopedMemory() {
        // This step comes directly before `clearForDid`. Its failure ends the removal, so the
        // account stays saved with its device and can be removed later.
        throw new Error('left')
      },
    })
    await expect(lifecycle.removeIdentity(alice.did)).rejects.toThrow('left')
    expect(log).not.toContain('clearForDid a')
    expect(accounts.listAccounts()).toHaveLength(2)
  })
})

describe('a revoked account', () => {
  it('is wiped as far as possible', async () => {
    const {
      lifecycle,
      log,
      stored,
      signedIn: did,
    } = await signedIn([alice], {
      // The cleanup reports the failure by rejecting, but only after the account has been signed
      // out and its other data deleted.
      removeAvatarFiles: () => Promise.reject(new Error('busy')),
    })
    await expect(lifecycle.revokeIdentity()).rejects.toThrow('ERR_REVOKE_LOCAL_CLEANUP')
    expect(log).toEqual(expect.arrayContaining(['clearForDid a', 'deleteAccountDb a']))
    expect([did(), stored.has(IDENTITY), stored.has(SESSION)]).toEqual(['', false, false])
  })

  it('does not take the next sign-in along', async () => {
    const { lifecycle, stored } = await signedIn([alice])
    const cleanup = lifecycle.revokeIdentity()
    // Bob signs in while alice's cleanup is still running. What the cleanup deletes afterwards
    // must not include his stored identity.
    lifecycle.login(bob)
    await cleanup
    await setImmediate()
    expect(stored.get(IDENTITY)).toMatchObject(bob)
  })

  it('gives way to the next one whose device is here, and the others stay', async () => {
    const { lifecycle, accounts } = await signedIn([alice, bob, carol], {
      activate: async (did: string) => did === bob.did,
    })
    // Alice is tried before bob but has no device here. Unlike signing out, revoking leaves her in
    // the list.
    const result = await lifecycle.revokeIdentityAndSwitch(carol.did)
    expect(result).toEqual({ kind: 'switched', did: bob.did })
    expect(accounts.listAccounts()).toEqual([alice, bob])
    // Now an account is revoked that is not signed in. Bob remains the current one, so the answer
    // is the same as before.
    expect(await lifecycle.revokeIdentityAndSwitch(alice.did)).toEqual(result)
    expect(accounts.listAccounts()).toEqual([bob])
  })
})

it("takes over a wallet's chain only for the sign-in that asked for it", async () => {
  // Collects the `apply` callbacks, so that the test decides when a chain arrives.
  const settle: ((chain: string) => void)[] = []
  const { lifecycle, context, stored, accounts } = await signedIn([bob], {
    async syncCreationChain(_did: string, _known: string, apply: (chain: string) => void) {
      settle.push(apply)
    },
  })
  const refresh = lifecycle.refreshWalletCreationChain()
  // A second call during a running refresh gets the same promise, so there is just one callback to
  // settle.
  expect(lifecycle.refreshWalletCreationChain()).toBe(refresh)
  settle[0]('ETH')
  expect(context.auth().creationChain).toBe('ETH')
  await refresh
  await setImmediate()
  expect(stored.get(IDENTITY)).toMatchObject({ creationChain: 'ETH' })

  lifecycle.login(alice)
  // The late answer belongs to bob's sign-in, which has ended: he keeps `ETH`, and alice gets no
  // chain.
  settle[0]('Polygon')
  expect(accounts.listAccounts()).toEqual([{ ...bob, creationChain: 'ETH' }, alice])
})
