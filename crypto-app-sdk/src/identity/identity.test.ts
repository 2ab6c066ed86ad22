/*
 * Checks what an account signs about its devices: grants, device certificates and prekey bundles.
 * Fixed key pairs and known signatures pin the exact signed bytes, and the refusals start from a
 * valid object and change one thing. The grants also go through the module's cache of verified
 * grants, which the tests here share.
 */
import { describe, expect, it } from 'vitest'
import { bytesToHex, ed25519PublicKey, type KeyPair, utf8ToBytes } from '../primitives/index.ts'
import {
  buildPreKeyBundle,
  type DeviceCert,
  type Grant,
  generateAccountIk,
  generateDeviceKeys,
  signDeviceCert,
  signGrant,
  signPayload,
  verifyDeviceCert,
  verifyGrant,
  verifyPreKeyBundle,
  verifyProxySignature,
  verifySpkSig,
  wipeAccountIk,
} from './index.ts'

/**
 * Gives the same pair for the same fill byte, so signatures made from it can be compared with
 * stored ones.
 */
const keyOf = (fill: number): KeyPair => {
  const secretKey = new Uint8Array(32).fill(fill)
  return { secretKey, publicKey: ed25519PublicKey(secretKey) }
}

const did = 'did:vq:0123456789abcdef0123456789abcdef'
const account = keyOf(1)
const accountPub = bytesToHex(account.publicKey)
const signer = keyOf(2)
/**
 * A well-formed public key that belongs to the wrong party, so a refusal comes from the mismatch
 * and not from bad hex.
 */
const other = bytesToHex(signer.publicKey)

// The signatures are libsodium's.
const grant: Grant = {
  signerPub: '8139770ea87d175f56a35466c34c7ecccb8d8a91b4ee37a25df60f5b8fc9b394',
  did,
  sigAcctIK:
    '57acdfc8bc5cfeee27ca1deee510625c3cd055006d2cdb5f357446c7a85e26b7' +
    '18e5518b252f0179753590b4a718ba9a49c8766868ce1d5cdeeb07a104c5950d',
}
const cert: DeviceCert = {
  deviceId: 'ab'.repeat(16),
  ikPub: 'ed4928c628d1c2c6eae90338905995612959273a5c63f93636c14614ac8737d1',
  did,
  sigAcctIK:
    '2fceaac0ed48393938facf16e2ef7b774bfd04bf587e4e595b473be5ba834a15' +
    '1626f5beb4c8ef63b474850c9207110230611d015bd66bd597c71d966ee4c00c',
}

it('signs a grant and a device certificate over the known bytes', () => {
  expect(signGrant(account, grant.signerPub, did)).toEqual(grant)
  // The certificate takes just the public half of keyOf(3), which has to come out as cert.ikPub.
  expect(signDeviceCert(account, { deviceId: cert.deviceId, ik: keyOf(3) }, did)).toEqual(cert)
})

describe('a grant', () => {
  it('holds, also when it comes again', () => {
    // The second call is answered from the cache of verified grants, without checking the
    // signature again.
    expect([verifyGrant(grant, accountPub), verifyGrant(grant, accountPub)]).toEqual([true, true])
  })

  // Upper-case hex stands for the same key bytes, but the signature covers the text, so it fails.
  // Bad hex and wrong lengths must give false too, not an exception.
  it.each<[string, Partial<Grant>, string?]>([
    ['in another letter case', { signerPub: grant.signerPub.toUpperCase() }],
    ['for another DID', { did: did.replace('vq', 'vorlink') }],
    ['with a signature that is no hex', { sigAcctIK: 'no hex' }],
    ['with a cut signature', { sigAcctIK: grant.sigAcctIK.slice(2) }],
    ['of another account', {}, other],
    ['for an account key of another length', {}, accountPub.slice(2)],
  ])('does not hold %s', (_, change, ik = accountPub) => {
    // Puts the valid grant into the cache first. The changed one must then miss it, which holds
    // because the cache key contains the account key, the signature and both signed texts.
    expect(verifyGrant(grant, accountPub)).toBe(true)
    expect(verifyGrant({ ...grant, ...change }, ik)).toBe(false)
  })

  it('lets its signer speak for the account, word by word', () => {
    const payload = utf8ToBytes('request')
    const request = { grant, payload, sigSigner: signPayload(signer, payload) }
    expect(verifyProxySignature(request, accountPub)).toBe(true)
    // One letter in another case breaks the signer's signature while the grant still holds.
    expect(verifyProxySignature({ ...request, payload: utf8ToBytes('Request') }, accountPub)).toBe(
      false,
    )
    // Here the payload signature is good, and the grant fails under the other account key.
    expect(verifyProxySignature(request, other)).toBe(false)
  })
})

it.each<[string, Partial<DeviceCert>, string?]>([
  ['another device', { deviceId: 'ac'.repeat(16) }],
  ['another key', { ikPub: other }],
  ['another DID', { did: did.replace('vq', 'vorlink') }],
  ['a signature that is no hex', { sigAcctIK: 'no hex' }],
  ['another account', {}, other],
])('refuses a device certificate with %s', (_, change, ik = accountPub) => {
  // Shows that the unchanged certificate verifies, so the refusal below is due to the change
  // alone.
  expect(verifyDeviceCert(cert, accountPub)).toBe(true)
  expect(verifyDeviceCert({ ...cert, ...change }, ik)).toBe(false)
})

describe("a device's keys", () => {
  it('are as many as asked for', () => {
    expect(generateDeviceKeys().opks).toHaveLength(4)
    expect(generateDeviceKeys(0).opks).toEqual([])
    // Sixteen random bytes written as 32 hex digits.
    expect(generateDeviceKeys(0).deviceId).toMatch(/^[0-9a-f]{32}$/)
    expect(() => generateDeviceKeys(-1)).toThrow()
  })

  // The signature covers the 32 raw bytes of the prekey, not their hex text.
  it('have the raw prekey signed', () => {
    const spkPub = 'ac01b2209e86354fb853237b5de0f4fab13c7fcbf433a61c019369617fecf10b'
    const spkSig =
      '33e0b40bbe61dffe0b13a7d79fd0ad484179a0ea4de99990fcbe329bd68fea4e' +
      '3dd9121cee00577563b7f98ef35352e4f84ad665352b3e02ee0312f88420fd0d'
    expect(verifySpkSig(cert.ikPub, spkPub, spkSig)).toBe(true)
    // The same signature over another 32-byte value, here the identity key itself, must fail.
    expect(verifySpkSig(cert.ikPub, cert.ikPub, spkSig)).toBe(false)
  })
})

describe('a prekey bundle', () => {
  const device = generateDeviceKeys(1)
  // Certificates made here carry a genuine account signature whatever is changed, so a bundle with
  // a wrong one is refused by comparing fields, not by the signature.
  const certify = (change = {}, of = did) => signDeviceCert(account, { ...device, ...change }, of)
  const bundle = buildPreKeyBundle(device, certify())

  it('is accepted for its account and DID', () => {
    expect(verifyPreKeyBundle(bundle, accountPub, did)).toBe(true)
    expect(bundle.opkPubs).toEqual([bytesToHex(device.opks[0].publicKey)])
  })

  it.each([
    ['of another account', bundle, other],
    ['with the certificate of another device id', { ...bundle, cert: certify({ deviceId: '00' }) }],
    ['with the certificate of another device key', { ...bundle, cert: certify({ ik: signer }) }],
    ['certified for another DID', { ...bundle, cert: certify({}, 'did:vq:0') }],
    ['with a prekey that the device did not sign', { ...bundle, spkPub: other }],
  ])('is refused %s', (_, damaged, ik = accountPub) => {
    // The DID is passed in all rows; without it, the row certified for another DID would be
    // accepted.
    expect(verifyPreKeyBundle(damaged, ik, did)).toBe(false)
  })

  it('may be for any DID where none is expected', () => {
    const elsewhere = { ...bundle, cert: certify({}, 'did:vq:0') }
    // Leaving out the DID skips just that comparison. The certificate's signature still covers the
    // DID it names.
    expect(verifyPreKeyBundle(elsewhere, accountPub)).toBe(true)
  })
})

it('wipes a secret key in place', () => {
  const ik = generateAccountIk()
  // A copy, so the comparison would notice if wiping touched the public key as well.
  const publicKey = ik.publicKey.slice()
  wipeAccountIk(ik)
  expect(ik).toEqual({ secretKey: new Uint8Array(32), publicKey })
})
