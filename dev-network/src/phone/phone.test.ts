/*
 * Runs the phone against a whole service network, started afresh for each test and closed when it
 * ends. The first test plays the new device itself: it shows a code, receives the sealed grant
 * over the relay, checks it, and then publishes to the store so that the phone's pairing resolves.
 * The others cover codes that must be refused and the commands that arrive at DEED_PATH.
 */
import {
  createPairOffer,
  deriveRemarkKey,
  generateDeviceKeys,
  generateSignerKey,
  openPairGrant,
  type SealedPairGrant,
  signPayload,
  verifyDeviceCert,
  verifyGrant,
  verifyPayloadSig,
} from '@quorl/crypto-app-sdk'
import { expect, it, onTestFinished, vi } from 'vitest'
import { base64, didBytes, fromHex, hex } from '../lib/bytes.ts'
import { startServiceNetwork } from '../network.ts'
import { post, signedBody, wire } from '../testing/store-client.ts'
import { connectWaku } from '../testing/waku-client.ts'
import { DEED_PATH } from './row.ts'

/** The new device's side, as far as the phone and the network can see it. */
function newDevice(expiry: number) {
  const signer = generateSignerKey()
  const device = generateDeviceKeys()
  const { offer, pairEph } = createPairOffer(signer, device, expiry)
  // Signing sigD2 ties the request to this one offer; readOffer builds the same text to check it.
  const asked = Buffer.from(`quorl:pair-recovery-request:v1:${offer.sigD2}`)
  const recoveryKeyRequest = hex(signPayload(signer, asked))
  const qr = JSON.stringify({ ...offer, recoveryKeyRequest, label: 'desk' })
  return { signer, device, offer, pairEph, qr }
}

/**
 * The table of refusals is built when the module loads. An expiry this far off makes sure that
 * those offers fail for the reason under test and not for their age.
 */
const NEVER = 9_000_000_000_000

it('signs a desktop in by its QR code', async () => {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const account = net.phone.createAccount()
  const { signer, device, offer, pairEph, qr } = newDevice(Date.now() + 120_000)
  // The phone sends its message several times; a promise settles once, so the repeats change
  // nothing.
  const { promise, resolve } = Promise.withResolvers<SealedPairGrant>()
  const desktop = await connectWaku(net.services.relayPeer, ({ payload = Buffer.of() }) =>
    resolve(JSON.parse(Buffer.from(payload).toString())),
  )
  onTestFinished(desktop.close)
  await desktop.subscribe(`/kestro/pair/${offer.channelId}`)

  const cameIn = vi.fn()
  // Not awaited yet: pair resolves only after the device's own request further down, so waiting
  // here would block the test.
  const paired = net.phone.pair(account, qr).then(cameIn)
  const { did, accountIkPub, deviceCert, grant, appData } = openPairGrant(
    await promise,
    pairEph,
    offer,
  )
  expect([verifyDeviceCert(deviceCert, accountIkPub), verifyGrant(grant, accountIkPub)]).toEqual([
    true,
    true,
  ])
  const { recoveryKey } = JSON.parse(appData ?? '')
  expect(recoveryKey.pdk).toBe(hex(deriveRemarkKey(account.ik)))
  // The exact text that was signed, written out as JSON without spaces; another order or spacing
  // would fail the check.
  const signed = `["quorl:pair-recovery:v1","${did}","${offer.sigD2}","${recoveryKey.pdk}"]`
  expect(verifyPayloadSig(accountIkPub, Buffer.from(signed), fromHex(recoveryKey.signature))).toBe(
    true,
  )

  // The phone's own login is not what it waits for.
  const login = {
    did: wire(did),
    deviceId: base64(fromHex(account.device.deviceId)),
    timestamp: String(Date.now()),
  }
  // Signed with the phone's own signer, whose key is the one in account.grant, so sawRequest
  // passes over it.
  const own = signedBody(account, 'login:v1 did deviceId timestamp', login)
  expect((await post(net.services.storeSwarm0Url, '/v1/users/login', own)).status).toBe(200)
  expect(cameIn).not.toHaveBeenCalled()

  const [deviceId, deviceIkPub] = [base64(fromHex(device.deviceId)), base64(device.ik.publicKey)]
  const publication = {
    did: wire(did),
    device: {
      deviceId,
      deviceIkPub,
      signedPrekey: { id: 1, pub: base64(device.spk.publicKey), sig: base64(device.spkSig) },
      oneTimePrekeys: [],
      signerPub: base64(signer.publicKey),
      devicecert: {
        deviceId,
        deviceIkPub,
        did: base64(didBytes(did)),
        sigAcctIk: base64(fromHex(deviceCert.sigAcctIK)),
      },
    },
    timestamp: String(Date.now()),
  }
  const layout = 'publish:v1 did device.deviceId timestamp'
  // The desktop's signer and the grant it has just received replace the phone's. The signerPub now
  // differs from the phone's, and that is what lets pair resolve.
  const body = signedBody({ ...account, signer, grant }, layout, publication)
  expect(await post(net.services.storeSwarm0Url, '/v1/devices/publish', body)).toEqual({
    status: 200,
    body: {},
  })
  await paired
  expect(net.state.accounts.get(did)?.devices.size).toBe(2)

  // Signed in once more, it comes back with the keys that it had.
  const back = net.phone.pair(account, newDevice(Date.now() + 120_000).qr)
  const again = { ...login, deviceId }
  const known = signedBody({ ...account, signer, grant }, 'login:v1 did deviceId timestamp', again)
  expect((await post(net.services.storeSwarm0Url, '/v1/users/login', known)).status).toBe(200)
  await back
})

// Each row breaks one check of readOffer. An extra 0 makes channelId 65 digits long instead of 64.
// A 9 put before the expiry turns 9000000000000 into 99000000000000, which is still a number in
// the future, so only the signature can give it away. The last row has a signature of the right
// length that does not verify.
it.each([
  ['text of another kind', 'https://example.org', 'no sign-in code'],
  ['an expired offer', newDevice(1).qr, 'expired'],
  [
    'a changed offer',
    newDevice(NEVER).qr.replace('"channelId":"', '"channelId":"0'),
    'damaged channelId',
  ],
  ['a longer life', newDevice(NEVER).qr.replace('"expiry":', '"expiry":9'), 'not signed'],
  [
    'a request for the data key that another device signed',
    JSON.stringify({ ...newDevice(NEVER).offer, recoveryKeyRequest: '0a'.repeat(64) }),
    'account data key is not signed',
  ],
])('refuses %s', async (_, qr, why) => {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  await expect(net.phone.pair(net.phone.createAccount(), qr)).rejects.toThrow(why)
})

it('does what its command says with the people whom the network knows', async () => {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const { did } = net.phone.createAccount()
  const friend = net.phone.createAccount()
  net.state.names.set('anne', { did: friend.did, name: 'Anne' })
  const ask = (deed: string, who: string) => post(net.urls[0], DEED_PATH, { deed, who, remark: '' })
  // The @ is dropped and the rest put in lower case, so this finds the entry 'anne' set above.
  expect((await ask('add', '@ANNE')).status).toBe(200)
  expect((await ask('block', friend.did)).status).toBe(200)
  expect((await ask('add', 'nobody')).status).toBe(404)
  expect((await ask('nickname', 'Joe')).status).toBe(200)
  // The account has no device but the phone itself, which unlink leaves out.
  expect((await ask('unlink', '')).status).toBe(404)
  // The new account becomes the chosen one, so the revoke that follows ends it and not the first
  // account; 'use' then goes back to the first.
  const made = String((await ask('create', 'google')).body.did)
  expect((await ask('revoke', '')).status).toBe(200)
  expect((await ask('use', did)).status).toBe(200)
  expect([made, did].map((each) => net.state.accounts.get(each)?.revoked)).toEqual([true, false])
  expect(net.state.chosen).toBe(did)
  // Blocking leaves the contact in place, so the friend stands in both lists.
  const { edges, blocks, profile } = net.state.accounts.get(did) ?? {}
  expect(profile).toMatchObject({ nickname: 'Joe' })
  expect([edges, blocks].map((list) => [...(list?.keys() ?? [])])).toEqual([
    [friend.did],
    [friend.did],
  ])
})
