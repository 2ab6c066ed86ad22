import {
  generateAccountIk,
  generateSignerKey,
  sha256,
  signGrant,
  verifyPayloadSig,
} from '@quorl/crypto-app-sdk'
import { expect, it } from 'vitest'
import { bytesToHex, hexToBytes } from '../../../lib/index.ts'
import { encodeGroupBundle, type GroupBundle } from '../../../lib/proto/index.ts'
import {
  buildGroupBundle,
  buildGroupReceiptBundle,
  openGroupBundleRaw,
  verifyGroupBundleSig,
} from './bundle.ts'

const GROUP = '0f'.repeat(16)
const DID = 'a1'.repeat(16)
const DEVICE = 'd1'.repeat(16)
const SEQ = 2 ** 32 + 5
const key = new Uint8Array(32).fill(7)

const account = generateAccountIk()
const accountIk = bytesToHex(account.publicKey)
const signer = generateSignerKey()
const signerPub = bytesToHex(signer.publicKey)
const senderOf = (did: string) => ({
  did: `did:vq:${DID}`,
  deviceIdHex: DEVICE,
  signerSk: bytesToHex(signer.secretKey),
  signerPub,
  grant: signGrant(account, signerPub, `did:vq:${did}`),
})
const origin = { senderHex: DID, deviceHex: DEVICE, seq: SEQ }
const bundle = buildGroupBundle(senderOf(DID), GROUP, 3, SEQ, key, 'hello')

it('signs who wrote what, where, and under which number', () => {
  const { nonce, ciphertext, sigEnvelope } = bundle
  const signed =
    Buffer.from('kestro:group-msg:v1').toString('hex') +
    `${GROUP}0000000000000003${DID}${DEVICE}0000000100000005` +
    bytesToHex(nonce) +
    bytesToHex(sha256(ciphertext))
  expect(verifyPayloadSig(signerPub, hexToBytes(signed), sigEnvelope)).toBe(true)
  const opened = openGroupBundleRaw(bundle, key, origin, accountIk)
  expect(new TextDecoder().decode(opened)).toBe('hello')
})

const otherGrant = buildGroupBundle(senderOf('b2'.repeat(16)), GROUP, 3, SEQ, key, 'hello')

it.each<[string, Partial<GroupBundle>, Partial<typeof origin>]>([
  ['another group', { groupId: hexToBytes('1f'.repeat(16)) }, {}],
  ['another epoch', { keyEpoch: 4 }, {}],
  ['another nonce', { nonce: new Uint8Array(24) }, {}],
  ['a changed text', { ciphertext: bundle.ciphertext.map((byte) => byte ^ 1) }, {}],
  ['no grant', { grant: undefined }, {}],
  ['no signature', { sigEnvelope: new Uint8Array() }, {}],
  ["another account's grant", otherGrant, {}],
  ['another account', {}, { senderHex: 'b2'.repeat(16) }],
  ['another device', {}, { deviceHex: 'd2'.repeat(16) }],
  ['another number', {}, { seq: 5 }],
])('takes nothing with %s', (_, change, from) => {
  const changed = { ...bundle, ...change }
  expect(verifyGroupBundleSig(changed, { ...origin, ...from }, accountIk)).toBe(false)
})

it('signs a receipt that has nothing to open', () => {
  const receipt = buildGroupReceiptBundle(senderOf(DID), GROUP, 0, SEQ)
  expect(verifyGroupBundleSig(receipt, origin, accountIk)).toBe(true)
  const bytes = bytesToHex(encodeGroupBundle(receipt))
  expect(bytes).toBe(
    `0a10${GROUP}1a18${bytesToHex(receipt.nonce)}2a40${bytesToHex(receipt.sigEnvelope)}` +
      bytes.slice(2 * (18 + 26 + 66)),
  )
})
