/*
 * Builds the requests that publish devices, stock and replace their prekeys, and in the end remove
 * the devices, each with the answer expected. The steps are plain data that share one device key,
 * and they depend on their order: the counts of prekeys follow from the steps before. The removal
 * steps need the devices that the first list has published.
 */
import { generateSignerKey, signPayload } from '@quorl/crypto-app-sdk'
import { base64, fromHex, hex } from '../../lib/bytes.ts'
import {
  A,
  alice,
  B,
  b64,
  bob,
  n,
  type Person,
  type Step,
  sign,
  signText,
  TS,
  timestamp,
} from './steps.ts'

/**
 * In hex for the signed texts; bodies carry it as base64. It also serves as an account id that has
 * no account, for which the answer is `valid: false`.
 */
const DEV = 'de'.repeat(16)
const NEW_DEV = 'df'.repeat(16)
/**
 * K1 is published, K2 and K3 join it for a total of 3, then K3 alone replaces them under the id 4
 * for a total of 1. The first bundle hands out that one, the second has none left.
 */
const [K1, K2, K3] = ['01', '02', '03'].map((byte) => byte.repeat(32))
const deviceId = b64(DEV)
/**
 * One key for both people's devices, new in each run. Expected answers sign again with it, so they
 * match only if equal bytes give an equal signature.
 */
const deviceIk = generateSignerKey()
const deviceIkPub = base64(deviceIk.publicKey)

const prekey = (id: number, key: string) => ({ id, pub: b64(key) })

/**
 * The signature covers the key's raw bytes, not their hex text and not the id.
 */
const signedPrekey = (id: number, key: string) => ({
  ...prekey(id, key),
  sig: base64(signPayload(deviceIk, fromHex(key))),
})

/**
 * Serves both as the body to publish and as the entry expected in the list of devices. The
 * account's key `ik` signs the certificate, whose text has the ids in hex while the fields have
 * them in base64. Only the id and the certificate differ between Alice's two devices: the
 * `installTag` stays the same. One-time prekeys are left to the caller, as the list doesn't show
 * them.
 */
const deviceOf = ({ did, ik, grant }: Person, id = DEV) => ({
  deviceId: b64(id),
  deviceIkPub,
  signedPrekey: signedPrekey(1, K1),
  signerPub: grant.signerPub,
  devicecert: {
    deviceIkPub,
    deviceId: b64(id),
    did: b64(did),
    sigAcctIk: signText(ik, `devicecert:v1:${hex(deviceIk.publicKey)}:${id}:did:vq:${did}`),
  },
  deviceLabel: 'desk',
  formFactor: 'DEVICE_FORM_FACTOR_DESKTOP',
  installTag: b64('7a'),
})

const own = { did: b64(A), deviceId }
/**
 * The bundle shows only some parts of a device, so its answer picks this out instead of spreading
 * the whole device.
 */
const { devicecert } = deviceOf(alice)
const accountIkPub = base64(alice.ik.publicKey)

/** Alice and Bob publish a device each. */
export const deviceSteps: Step[] = [
  alice.asks('/v1/users/login', `login:v1 ${A} ${DEV} ${TS}`, own),
  ...[alice, bob].map((person) =>
    person.asks('/v1/devices/publish', `publish:v1 ${person.did} ${DEV} ${TS}`, {
      did: b64(person.did),
      device: { ...deviceOf(person), oneTimePrekeys: [prekey(1, K1)] },
    }),
  ),
  {
    path: '/v1/users/account-ik',
    at: A,
    body: { did: b64(A) },
    answer: { accountIkPub, valid: true },
  },
  { path: '/v1/users/account-ik', at: DEV, body: { did: b64(DEV) }, answer: { valid: false } },
  alice.asks(
    '/v1/users/prekeys',
    `opk:v1 ${TS} ${K2} ${K3}`,
    { ...own, oneTimePrekeys: [prekey(2, K2), prekey(3, K3)] },
    { opkTotal: 3 },
  ),
  alice.asks(
    '/v1/users/prekeys/replace',
    `opk-replace:v1 ${A} ${DEV} ${TS} ${K3}`,
    { ...own, oneTimePrekeys: [prekey(4, K3)] },
    { opkTotal: 1 },
  ),
  alice.asks('/v1/users/signed-prekey', `spk-rotate:v1 ${TS} ${K2}`, {
    ...own,
    signedPrekey: signedPrekey(2, K2),
  }),
  ...[prekey(4, K3), undefined].map((oneTimePrekey) => ({
    path: '/v1/users/prekey-bundle',
    at: A,
    body: { did: b64(A) },
    answer: {
      accountIkPub,
      devices: [
        { deviceId, deviceIkPub, devicecert, signedPrekey: signedPrekey(2, K2), oneTimePrekey },
      ],
    },
  })),
  alice.asks('/v1/push/token/put', `push-token-put:v1 ${A} ${DEV} ${n(2)} ${TS}`, {
    ownerDid: b64(A),
    entry: {
      deviceId,
      encToken: b64('70'),
      platform: 'ios',
      channel: 'apns',
      callPush: true,
      ver: '2',
    },
  }),
]

/**
 * Alice's installation comes back as a new device, which takes the place of the old one. Bob's
 * account revokes his device, which stays in its list and is offered to nobody.
 */
export const removalSteps: Step[] = [
  alice.asks('/v1/devices/publish', `publish:v1 ${A} ${NEW_DEV} ${TS}`, {
    did: b64(A),
    device: deviceOf(alice, NEW_DEV),
  }),
  {
    path: '/v1/devices',
    at: A,
    body: { did: b64(A) },
    answer: { devices: [{ ...deviceOf(alice, NEW_DEV), revoked: false, lastActive: timestamp }] },
  },
  {
    path: '/v1/devices/revoke',
    at: B,
    body: {
      did: b64(B),
      signerPub: bob.grant.signerPub,
      timestamp,
      sigAcctIk: sign(bob.ik, `revoke-dev:v1 ${B} ${hex(bob.signer.publicKey)} ${TS}`),
    },
    answer: {},
  },
  {
    path: '/v1/devices',
    at: B,
    body: { did: b64(B) },
    answer: { devices: [{ ...deviceOf(bob), revoked: true, lastActive: timestamp }] },
  },
  {
    path: '/v1/users/prekey-bundle',
    at: B,
    body: { did: b64(B) },
    answer: { accountIkPub: base64(bob.ik.publicKey), devices: [] },
  },
]
