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
import { did16, proof } from '../store/index.ts'
import { changesOf } from '../testing/changes.ts'
import { testNetwork } from '../testing/network.ts'
import { signIn } from '../testing/signed-in.ts'
import { type AccountGateway, createAccountGateway } from './account-gateway.ts'
import {
  loginBytes,
  publishBytes,
  replaceOpkBytes,
  replenishOpkBytes,
  revokeDeviceBytes,
  rotateSpkBytes,
} from './signed-bytes.ts'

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
  const deviceId = hexToB64(keys.deviceId)
  const deviceIkPub = bytesToB64(keys.ik.publicKey)
  const sigAcctIk = hexToB64(signDeviceCert(ik, keys, did).sigAcctIK)
  const bundle = {
    deviceId,
    deviceIkPub,
    signerPub: bytesToB64(signer.publicKey),
    signedPrekey: { id: 1, pub: bytesToB64(keys.spk.publicKey), sig: bytesToB64(keys.spkSig) },
    devicecert: { deviceId, deviceIkPub, did: bytesToB64(did16(did)), sigAcctIk },
  }
  return { session, keys, bundle }
}

type Device = ReturnType<typeof newDevice> & { account: PhoneAccount }

type Operation = {
  [Name in keyof AccountGateway]: AccountGateway[Name] extends (
    did: string,
    request: JsonRecord,
  ) => Promise<unknown>
    ? Name
    : never
}[keyof AccountGateway]

interface Request {
  path: string
  /** What the signature does not cover, and nothing else guards. */
  unsigned?: string[]
  build(device: Device): JsonRecord
}

const oneTimePrekeys = [7, 8].map((id) => ({ id, pub: bytesToB64(new Uint8Array(32).fill(id)) }))
const pubs = ['07', '08'].map((byte) => byte.repeat(32))
const ids = ['oneTimePrekeys.0.id', 'oneTimePrekeys.1.id']

const REQUESTS = {
  storePublishDevice: {
    path: '/v1/devices/publish',
    unsigned: ['device.signedPrekey.id'],
    build: ({ session, bundle }) => ({
      device: bundle,
      ...proof(session, publishBytes(session.did, session.deviceId, NOW)),
    }),
  },
  storeLogin: {
    path: '/v1/users/login',
    build: ({ session, bundle: { deviceId } }) => ({
      deviceId,
      ...proof(session, loginBytes(session.did, session.deviceId, NOW)),
    }),
  },
  storeReplenishOPK: {
    path: '/v1/users/prekeys',
    unsigned: ids,
    build: ({ session, bundle: { deviceId } }) => ({
      deviceId,
      oneTimePrekeys,
      ...proof(session, replenishOpkBytes(NOW, pubs)),
    }),
  },
  storeReplaceOPK: {
    path: '/v1/users/prekeys/replace',
    unsigned: ids,
    build: ({ session, bundle: { deviceId } }) => ({
      deviceId,
      oneTimePrekeys,
      ...proof(session, replaceOpkBytes(session.did, session.deviceId, NOW, pubs)),
    }),
  },
  storeRotateSPK: {
    path: '/v1/users/signed-prekey',
    unsigned: ['signedPrekey.id'],
    build: ({ session, bundle: { deviceId, signedPrekey }, keys }) => ({
      deviceId,
      signedPrekey,
      ...proof(session, rotateSpkBytes(NOW, bytesToHex(keys.spk.publicKey))),
    }),
  },
  storeRevokeDevice: {
    path: '/v1/devices/revoke',
    build: ({ account, session: { did, signerPub }, bundle }) => ({
      signerPub: bundle.signerPub,
      sigAcctIk: bytesToB64(signPayload(account.ik, revokeDeviceBytes(did, signerPub, NOW))),
    }),
  },
} satisfies Partial<Record<Operation, Request>>

it('signs every request about a device so that no value in it can be changed', async () => {
  const net = await testNetwork({ now: () => NOW })
  const { store, account } = signIn(net)
  const gateway = createAccountGateway(store)
  const device = { account, ...newDevice(account) }
  const { did } = account

  for (const [name, { path, build, unsigned = [] }] of Object.entries<Request>(REQUESTS)) {
    const request = { did: bytesToB64(did16(did)), timestamp: String(NOW), ...build(device) }
    await gateway[name as Operation](did, request)

    const accepted: string[] = []
    for (const [place, changed] of Object.entries(changesOf(request))) {
      const outcome = store.postProto(net.services.storeSwarm0Url, path, changed)
      await outcome.then(() => accepted.push(place)).catch(() => {})
    }
    expect([name, accepted]).toEqual([name, unsigned])
  }
  const devices = await gateway.storeListDevices(did)
  expect(devices.map(({ revoked }) => revoked)).toEqual([false, true])
})
