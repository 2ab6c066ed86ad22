/*
 * Checks the handshake from both ends: the responder against fixed secrets, and initiator and
 * responder against each other with fresh keys. Refused handshakes must throw and leave the
 * responder's keys untouched, which also lets the tests share one responder.
 */
import { expect, it } from 'vitest'
import {
  buildPreKeyBundle,
  type DeviceKeys,
  generateDeviceKeys,
  signDeviceCert,
} from '../identity/index.ts'
import { bytesToHex, hexToBytes } from '../primitives/index.ts'
import { failure } from '../testing/failure.ts'
import { type InitMessage, x3dhInitiate, x3dhRespond } from './x3dh.ts'

/**
 * Doesn't derive the public key, so the caller must pass the one that belongs to the filled
 * secret.
 */
const pair = (fill: number, publicKey: string) => ({
  secretKey: new Uint8Array(32).fill(fill),
  publicKey: hexToBytes(publicKey),
})

/**
 * The generated keys only supply the remaining fields; those used in the handshake are overridden
 * with fixed pairs.
 */
const responder: DeviceKeys = {
  ...generateDeviceKeys(1),
  ik: pair(3, 'ed4928c628d1c2c6eae90338905995612959273a5c63f93636c14614ac8737d1'),
  spk: pair(4, 'ac01b2209e86354fb853237b5de0f4fab13c7fcbf433a61c019369617fecf10b'),
  opks: [pair(7, '13be4feaeaf204c7fd3358fc9c00721881d174278128227ec674f37f7fe97b6d')],
}
const init: InitMessage = {
  ikPub: '6e7a1cdd29b0b78fd13af4c5598feff4ef2a97166e3ca6f2e4fbfccd80505bf1',
  ekPub: 'f5b2d6e60f9477e310c2982daaa6c9136c108a1777c5947e448fa37d68174557',
  opkPub: '13be4feaeaf204c7fd3358fc9c00721881d174278128227ec674f37f7fe97b6d',
}

// The answers were computed with libsodium.
it.each([
  [
    'with a one-time prekey',
    init,
    '3416305393ce387076df07c62fcc862b0ee1a3f003c20964e91df80acb9a8809',
  ],
  [
    'without',
    { ...init, opkPub: null },
    '02f3df31681be8475a56f3e3e2a47884b2a88840d12e8683d72125ca6495a192',
  ],
])('answers a handshake %s', (_, message, sk) => {
  expect(bytesToHex(x3dhRespond(responder, message).sk)).toBe(sk)
})

/**
 * Signs anew on each call, from the same device keys.
 */
const bundleOf = (device: DeviceKeys) =>
  buildPreKeyBundle(device, signDeviceCert(device.ik, device, 'did:vq:0'))

it.each([0, 1, 2])('finds the secret of the other side with %i one-time prekeys', (opkCount) => {
  const alice = generateDeviceKeys()
  const bob = generateDeviceKeys(opkCount)
  const { sk, initMessage } = x3dhInitiate(alice, bundleOf(bob))
  // The initiator takes the first prekey on offer, or null from an empty list, which leaves the
  // secret with three terms instead of four.
  expect(initMessage.opkPub).toBe(bundleOf(bob).opkPubs[0] ?? null)
  expect(x3dhRespond(bob, initMessage)).toEqual({ sk })
})

it('starts nothing with a prekey that the device did not sign', () => {
  // A well-formed signature, but made by another device over another prekey.
  const bundle = { ...bundleOf(responder), spkSig: bundleOf(generateDeviceKeys()).spkSig }
  expect(() => x3dhInitiate(generateDeviceKeys(), bundle)).toThrow(failure('INVALID_INPUT'))
})

it.each([
  ['no identity key', { ikPub: '' }],
  ['a cut identity key', { ikPub: init.ikPub.slice(2) }],
  ['an identity key of low order', { ikPub: '00'.repeat(32) }],
  ['a long ephemeral key', { ekPub: `${init.ekPub}00` }],
  ['an ephemeral key that is no hex', { ekPub: 'key' }],
  ['an ephemeral key of low order', { ekPub: '00'.repeat(32) }],
])('answers no handshake with %s, and keeps its keys', (_, damage) => {
  // Copied deeply, so that a change inside a key or the prekey list would show.
  const before = structuredClone(responder)
  expect(() => x3dhRespond(responder, { ...init, ...damage })).toThrow()
  expect(responder).toEqual(before)
})

// Prekeys are looked up by comparing hex strings, and `bytesToHex` writes lowercase, so the same
// bytes in capitals find nothing.
it.each([
  ['one it never had', init.ekPub],
  [
    'its own in another letter case',
    '13BE4FEAEAF204C7FD3358FC9C00721881D174278128227EC674F37F7FE97B6D',
  ],
])('refuses a one-time prekey: %s', (_, opkPub) => {
  expect(() => x3dhRespond(responder, { ...init, opkPub })).toThrow(failure('INVALID_INPUT'))
})
