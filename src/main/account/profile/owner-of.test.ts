/*
 * Runs `ownerOf` over a table of sign-in states and compares what it tells about the owner.
 */
import type { AuthState } from '@quorl/app-core/domains/identity/accounts'
import { expect, it } from 'vitest'
import type { ProfileOwner } from '../../../bridge/profile/index.ts'
import { ownerOf } from './owner-of.ts'

const account = '0a'.repeat(16)

// Each row names only what differs from a signed-in state of the same account. The mixed case of
// the hidden Apple address shows that relays are matched regardless of case, and its result has no
// `email` at all.
it.each<[string, Partial<AuthState>, ProfileOwner | null]>([
  [
    'a wallet',
    { method: 'wallet', owner: '0x1' },
    { kind: 'wallet', network: null, address: '0x1' },
  ],
  ['Google', { method: 'google', owner: 'a@b.c' }, { kind: 'google', email: 'a@b.c' }],
  ['Apple', { method: 'apple', owner: ' a@b.c ' }, { kind: 'apple', email: 'a@b.c' }],
  ['Apple, hidden', { method: 'apple', owner: 'x1@PrivateRelay.AppleID.com' }, { kind: 'apple' }],
  ['the phone', { method: 'restore', owner: 'a@b.c' }, null],
  ['another account', { did: 'did:vq:00', method: 'google', owner: 'a@b.c' }, null],
  ['nobody', { loggedIn: false, method: 'google', owner: 'a@b.c' }, null],
])('says who the owner is: %s', (_, auth, owner) => {
  expect(ownerOf({ loggedIn: true, did: `did:vq:${account}`, ...auth }, account)).toEqual(owner)
})
