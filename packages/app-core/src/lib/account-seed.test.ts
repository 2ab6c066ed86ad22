/*
 * Pins the derivations from a login to its seed, DID, threshold index and nonce. Some expectations
 * are rebuilt here from the hash primitives and others are fixed results computed elsewhere, so a
 * change on either side shows up. Such a change would lead existing logins to different accounts.
 */
import { mimcHash, poseidon } from '@quorl/crypto-app-sdk'
import { describe, expect, it } from 'vitest'
import {
  accountSeedOidc,
  accountSeedWallet,
  computeNonce,
  didFromAccountSeed,
  thresholdIndexOidc,
} from './account-seed.ts'

const bundle = 'com.tarnholm.kestro'
const services = 'com.tarnholm.kestro.services'

/** What a text of at most 31 bytes looks like in fields of this many chunks. */
const claim = (littleEndian: bigint, length: bigint, chunks: number) =>
  poseidon([littleEndian, ...Array(chunks - 1).fill(0n), length])

describe('the seed of an account', () => {
  it('is made of the login and the salt', () => {
    // Google's code comes first and the salt last. 'ub' is the bytes 75 62, read little-endian as
    // 0x6275 with length 2. At 31 bytes a chunk, the limit of 330 bytes takes 11 chunks and that
    // of 120 takes 4.
    const seed = poseidon([
      1n,
      claim(0x6275n, 2n, 11),
      claim(0x61n, 1n, 4),
      claim(0x69n, 1n, 4),
      7n,
    ])
    expect(accountSeedOidc('google', 'ub', 'a', 'i', '7')).toBe(seed)
  })

  it('is the same for both names that Apple has for the program', () => {
    const seed = (kind: 'google' | 'apple', aud: string) =>
      accountSeedOidc(kind, 's', aud, 'i', '7')
    expect(seed('apple', services)).toBe(seed('apple', bundle))
    // Only the exact services name is mapped to the bundle name, and only for Apple; a longer
    // name, or the same one under Google, keeps its own seed.
    expect(seed('apple', `${bundle}.other`)).not.toBe(seed('apple', bundle))
    expect(seed('google', services)).not.toBe(seed('google', bundle))
  })

  it("is the same however a wallet's address is written", () => {
    // 3 is the code for wallets, and the address is read as one big-endian number.
    const seed = mimcHash([3n, 0xabcdefn, 7n])
    for (const address of ['abcdef', '0xabCDEF', '0XABCDEF']) {
      expect(accountSeedWallet(address, '7')).toBe(seed)
    }
  })

  // Computed in Python, with Poseidon's constants generated as its paper describes.
  const salt = String(2n ** 127n + 12_345n)
  it.each([
    [
      'Google',
      () =>
        accountSeedOidc(
          'google',
          '110169484474386276334',
          '407408718192.apps.googleusercontent.com',
          'https://accounts.google.com',
          salt,
        ),
      'a35dd553a7614cfe9ecf6b9942165afc',
    ],
    [
      'Apple',
      () =>
        accountSeedOidc(
          'apple',
          '001234.0123456789abcdef0123456789abcdef.0815',
          services,
          'https://appleid.apple.com',
          salt,
        ),
      '8105ab2658efcdb7e9c7a6073e51a49c',
    ],
    [
      'a wallet',
      () => accountSeedWallet('0x5aAeb6053F3E94C9b9A09f33669435E7Ef1BeAed', salt),
      'ff08c7332366989349f2b25aafb79fc0',
    ],
  ])('leads a login with %s to the DID that every other device finds', (_, seed, id) => {
    expect(didFromAccountSeed(seed())).toBe(`did:vq:${id}`)
  })

  it('gives a DID, however small it is', () => {
    expect(didFromAccountSeed(1n)).toBe(`did:vq:${'0'.repeat(32)}`)
    // 0xab has 30 bytes below it and comes out as the first of the DID's sixteen bytes. The 1
    // above sits in the lowest byte, which does not reach the DID, so only zeros remain.
    expect(didFromAccountSeed(0xabn << (30n * 8n))).toBe(`did:vq:ab${'0'.repeat(30)}`)
  })
})

// If the two names gave different indexes, a browser login could not recover what a phone login
// had stored.
it('asks the threshold network for one index for both names', () => {
  const index = (aud: string) => thresholdIndexOidc('apple', 's', aud, 'i')
  expect(index(services)).toEqual(index(bundle))
})

it('binds a login to its key by the four numbers', () => {
  // From the tests of circomlib.
  expect(computeNonce('1', '2', 3, '4')).toBe(
    '18821383157269793795438455681495246036402687001665670618754263018637548127333',
  )
})
