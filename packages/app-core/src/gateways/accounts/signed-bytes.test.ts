/*
 * Sends each kind of signed device request through the account gateway to a test network and
 * checks both the proofs and the replies. A fresh device is certified by the account's identity
 * key, published and logged in; its prekeys are then replaced, replenished and rotated, and at
 * last it is revoked. The order matters, since the expected prekey totals and the final device
 * list build on the steps before.
 */
import {
  generateDeviceKeys,
  generateSignerKey,
  signDeviceCert,
  signGrant,
  signPayload,
} from '@quorl/crypto-app-sdk'
import type { PhoneAccount } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import { bytesToB64, bytesToHex, hexToB64, type JsonRecord } from '../../lib/index.ts'
import { didToB64, proof } from '../store/index.ts'
import { testNetwork } from '../testing/network.ts'
import { watchProofs } from '../testing/proofs.ts'
import { accountAt, signIn } from '../testing/signed-in.ts'
import { createAccountGateway } from './account-gateway.ts'
import {
  loginBytes,
  publishBytes,
  replaceOpkBytes,
  replenishOpkBytes,
  revokeDeviceBytes,
  rotateSpkBytes,
} from './signed-bytes.ts'

/**
 * The network's clock and the signed timestamps share this value, so no request looks too old or
 * too new.
 */
const NOW = 1_767_225_600_000

/** A device that the account vouches for, as it signs and as it is published. */
function newDevice({ ik, did }: PhoneAccount) {
  const keys = generateDeviceKeys()
  const signer = generateSignerKey()
  const signerPub = bytesToHex(signer.publicKey)
  const session = {
    did,
    deviceId: keys.deviceId,
    signerSk: bytesToHex(signer.secretKey),
    signerPub,
    grant: signGrant(ik, signerPub, did),
  }
  // The session keeps ids and keys in hex, while the published bundle carries the same values in
  // base64.
  const deviceId = hexToB64(keys.deviceId)
  const deviceIkPub = bytesToB64(keys.ik.publicKey)
  const sigAcctIk = hexToB64(signDeviceCert(ik, keys, did).sigAcctIK)
  const bundle = {
    deviceId,
    deviceIkPub,
    signerPub: bytesToB64(signer.publicKey),
    signedPrekey: { id: 1, pub: bytesToB64(keys.spk.publicKey), sig: bytesToB64(keys.spkSig) },
    devicecert: { deviceId, deviceIkPub, did: didToB64(did), sigAcctIk },
  }
  return { session, keys, bundle }
}

const oneTimePrekeys = [7, 8].map((id) => ({ id, pub: bytesToB64(new Uint8Array(32).fill(id)) }))
/**
 * The same keys as in `oneTimePrekeys`, in hex and in the same order: id 7 is 32 bytes of 0x07.
 * The bytes to sign are built from this list, so the two must change together.
 */
const pubs = ['07', '08'].map((byte) => byte.repeat(32))

/** A certificate or a prekey whose own signature does not hold; a device that is not the signer. */
const UNSOUND = ['ERR_BAD_REQUEST', 'ERR_FORBIDDEN']

it('signs every request about a device, but not its key numbers', { timeout: 60_000 }, async () => {
  const net = await testNetwork({ routed: true, now: () => NOW })
  const { store, account } = signIn(net, accountAt(net, 1))
  const gateway = createAccountGateway(store)
  const check = watchProofs(net)
  const { session, keys, bundle } = newDevice(account)
  const { did, deviceId, signerPub } = session
  // On the wire the time is a string, but the functions that build the signed bytes take the
  // number.
  const common = { did: didToB64(did), timestamp: String(NOW) }
  const signed = (bytes: Uint8Array, fields: JsonRecord = {}) => ({
    ...common,
    deviceId: bundle.deviceId,
    ...fields,
    ...proof(session, bytes),
  })

  // The proof covers the account, the device id and the time. The certificate and the prekey in
  // the bundle bring signatures of their own, which is why other errors are accepted here.
  const publish = { ...common, device: bundle, ...proof(session, publishBytes(did, deviceId, NOW)) }
  await check(gateway.storePublishDevice(did, publish), 'id', UNSOUND)
  await check(gateway.storeLogin(did, signed(loginBytes(did, deviceId, NOW))))

  const replace = signed(replaceOpkBytes(did, deviceId, NOW, pubs), { oneTimePrekeys })
  expect(await check(gateway.storeReplaceOPK(did, replace), 'id id')).toEqual({ opkTotal: 2 })
  const more = signed(replenishOpkBytes(NOW, pubs), { oneTimePrekeys })
  const replenishing = gateway.storeReplenishOPK(did, more)
  // Replenishing adds to what is there, 2 + 2 = 4, whereas replacing left just the two that were
  // sent.
  expect(await check(replenishing, 'id id', ['ERR_FORBIDDEN'])).toEqual({ opkTotal: 4 })

  const { signedPrekey } = bundle
  const rotate = signed(rotateSpkBytes(NOW, bytesToHex(keys.spk.publicKey)), { signedPrekey })
  await check(gateway.storeRotateSPK(did, rotate), 'id', UNSOUND)

  // Signed with the account's key instead of the device's, so the body has `sigAcctIk` and no
  // proof from the session.
  const sigAcctIk = bytesToB64(signPayload(account.ik, revokeDeviceBytes(did, signerPub, NOW)))
  await check(gateway.storeRevokeDevice(did, { ...common, signerPub: bundle.signerPub, sigAcctIk }))

  const devices = await gateway.storeListDevices(did)
  // The account had a device before this test published one, and only the new one is revoked.
  expect(devices.map(({ revoked }) => revoked)).toEqual([false, true])
  const accountIkPub = bytesToHex(account.ik.publicKey)
  expect(await gateway.storeGetAccountIK(did)).toEqual({ accountIkPub, valid: true })
  // An unknown account is an ordinary answer with `valid` false, not an error.
  const unknown = await gateway.storeGetAccountIK('01'.repeat(16))
  expect(unknown).toEqual({ accountIkPub: '', valid: false })
})
