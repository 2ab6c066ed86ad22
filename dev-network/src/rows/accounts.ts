/*
 * Defines the routes for accounts and their devices: login, publishing and revoking devices, and
 * handing out keys. Signed rows declare which fields their signature covers and have a `handle`
 * that receives the account, while plain rows look it up in the state through `answer`. Handlers
 * change the account's device map in place, so what one call stores is what the next one reads.
 * Input that does not hold is refused by throwing.
 */
import { verifyPayloadSig } from '@quorl/crypto-app-sdk'
import { accountOf, signed, signedByKey } from '../http/proofs.ts'
import type { Row, SignedCall } from '../http/rows.ts'
import { base64, hex } from '../lib/bytes.ts'
import { bytesAt, didAt, hexAt, recordAt, recordsAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { badRequest, Refusal } from '../lib/refusal.ts'
import type { Account, Device } from '../state.ts'

/** The device's promise that it belongs to the account, and its signature of the prekey. */
function checkDevice({ body, did, account, signerPub }: SignedCall): void {
  const field = (path: string, length?: number) => hexAt(body, `device.${path}`, length)
  const [ikPub, deviceId] = [field('deviceIkPub', 32), field('deviceId', 16)]
  // Binds the device's key, its id and the account together, so a certificate made for one device
  // or account does not fit another.
  const text = Buffer.from(`devicecert:v1:${ikPub}:${deviceId}:${did}`)
  // The certificate is handed out later as it came, so its own copies of key, id and did must
  // agree with the values that the signature is checked against.
  const sound =
    field('signerPub') === signerPub &&
    field('devicecert.deviceIkPub') === ikPub &&
    field('devicecert.deviceId') === deviceId &&
    didAt(body, 'device.devicecert.did') === did &&
    verifyPayloadSig(hex(account.ik), text, bytesAt(body, 'device.devicecert.sigAcctIk'))
  if (!sound) throw badRequest("the device's certificate does not hold")
  checkPrekey(recordAt(body, 'device.signedPrekey'), ikPub)
  // The values read are not used: the loop only has a malformed key refused before anything is
  // stored.
  for (const prekey of recordsAt(body, 'device.oneTimePrekeys')) bytesAt(prekey, 'pub', 32)
}

/**
 * The signature is by the device's identity key and covers the bare 32 bytes of the prekey.
 */
function checkPrekey(prekey: Json, ikPub: string): void {
  if (!verifyPayloadSig(ikPub, bytesAt(prekey, 'pub', 32), bytesAt(prekey, 'sig'))) {
    throw badRequest("the prekey's signature does not hold")
  }
}

function publish(call: SignedCall): Json {
  // Comes first because it throws: a device that fails the check leaves the account as it was.
  checkDevice(call)
  const { account, body, signerPub, now } = call
  // The one-time prekeys are kept apart, because the rest of the bundle is shown to whoever lists
  // the devices.
  const { oneTimePrekeys: _, ...bundle } = recordAt(body, 'device')
  const deviceId = hexAt(body, 'device.deviceId', 16)
  for (const [id, device] of account.devices) {
    // A new device id with a known install tag takes the place of the old entry. Without a tag
    // nothing is removed.
    const replaced = bundle.installTag && device.bundle.installTag === bundle.installTag
    if (replaced && id !== deviceId) account.devices.delete(id)
  }
  account.devices.set(deviceId, {
    bundle,
    oneTimePrekeys: recordsAt(body, 'device.oneTimePrekeys'),
    signerPub,
    revoked: false,
    lastActive: now,
  })
  return {}
}

/** The device that the body names, which must be the one that signs. */
function ownDevice({ account, body, signerPub }: SignedCall): Device {
  const device = account.devices.get(hexAt(body, 'deviceId', 16))
  // A device that is not known has no signer to compare, so it gets the same refusal as someone
  // else's.
  if (device?.signerPub !== signerPub) {
    throw new Refusal(403, 'ERR_FORBIDDEN', 'the device is another one')
  }
  return device
}

/**
 * `kept` decides between adding and replacing: with 3 prekeys left and 2 new ones, passing the old
 * list gives a total of 5, passing an empty one gives 2.
 */
function addPrekeys(call: SignedCall, kept: readonly Json[], device: Device): Json {
  device.oneTimePrekeys = [...kept, ...recordsAt(call.body, 'oneTimePrekeys')]
  return { opkTotal: device.oneTimePrekeys.length }
}

/**
 * Asking changes the state: each call takes one one-time prekey from every device that is not
 * revoked. With two left, the third caller gets none.
 */
function prekeyBundle(account: Account): Json {
  const devices = [...account.devices.values()].filter(({ revoked }) => !revoked)
  return {
    accountIkPub: base64(account.ik),
    devices: devices.map(({ bundle, oneTimePrekeys }) => ({
      deviceId: bundle.deviceId,
      deviceIkPub: bundle.deviceIkPub,
      signedPrekey: bundle.signedPrekey,
      devicecert: bundle.devicecert,
      // Each is handed out once. Without one left the handshake does without.
      oneTimePrekey: oneTimePrekeys.shift(),
    })),
  }
}

export const accountRows: readonly Row[] = [
  signed({
    path: '/v1/users/login',
    signs: 'login:v1 did deviceId timestamp',
    own: 'did',
    newcomer: true,
    once: true,
    handle({ account, body, now }) {
      const device = account.devices.get(hexAt(body, 'deviceId', 16))
      // An unknown device is no error; the login gets the same answer and nothing is noted.
      if (device) device.lastActive = now
      return {}
    },
  }),
  signed({
    path: '/v1/devices/publish',
    signs: 'publish:v1 did device.deviceId timestamp',
    own: 'did',
    newcomer: true,
    once: true,
    handle: publish,
  }),
  signedByKey({
    path: '/v1/devices/revoke',
    home: 'did',
    signs: 'revoke-dev:v1 did signerPub timestamp',
    proof: 'sigAcctIk',
    once: true,
    // The key passed on is the account's own, not that of a device, so the signing device needs no
    // entry here.
    find(call) {
      const account = accountOf(call, didAt(call.body, 'did'))
      return { ...call, account, key: account.ik }
    },
    handle({ account, body }) {
      const signerPub = hexAt(body, 'signerPub', 32)
      for (const device of account.devices.values()) {
        // Marked and not deleted, so that the device list can still show it as revoked while the
        // prekey bundle leaves it out.
        if (device.signerPub === signerPub) device.revoked = true
      }
      return {}
    },
  }),
  {
    path: '/v1/devices',
    home: 'did',
    answer({ state, body }) {
      // An unknown account gives an empty list, not an error.
      const { devices = new Map<string, Device>() } = state.accounts.get(didAt(body, 'did')) ?? {}
      return {
        devices: [...devices.values()].map(({ bundle, revoked, lastActive }) => ({
          ...bundle,
          revoked,
          lastActive: String(lastActive),
        })),
      }
    },
  },
  {
    path: '/v1/users/account-ik',
    home: 'did',
    // An unknown account has no key here, a revoked one has: clients delete what is revoked.
    answer({ state, body }) {
      const account = state.accounts.get(didAt(body, 'did'))
      if (!account) return { valid: false }
      return { accountIkPub: base64(account.ik), valid: !account.revoked }
    },
  },
  signed({
    path: '/v1/users/prekeys',
    signs: 'opk:v1 timestamp oneTimePrekeys[].pub',
    own: 'did',
    once: true,
    handle(call) {
      const device = ownDevice(call)
      return addPrekeys(call, device.oneTimePrekeys, device)
    },
  }),
  signed({
    path: '/v1/users/prekeys/replace',
    signs: 'opk-replace:v1 did deviceId timestamp oneTimePrekeys[].pub',
    own: 'did',
    once: true,
    handle: (call) => addPrekeys(call, [], ownDevice(call)),
  }),
  signed({
    path: '/v1/users/signed-prekey',
    signs: 'spk-rotate:v1 timestamp signedPrekey.pub',
    own: 'did',
    once: true,
    handle(call) {
      const { bundle } = ownDevice(call)
      const signedPrekey = recordAt(call.body, 'signedPrekey')
      // Checked against the identity key stored at publishing, not one from this request, so a
      // rotation cannot change whose prekey it is.
      checkPrekey(signedPrekey, hexAt(bundle, 'deviceIkPub', 32))
      bundle.signedPrekey = signedPrekey
      return {}
    },
  }),
  {
    path: '/v1/users/prekey-bundle',
    home: 'did',
    answer({ state, body }) {
      const account = state.accounts.get(didAt(body, 'did'))
      // A revoked account is an error here, whereas an unknown one gets an empty device list.
      if (account?.revoked) throw new Refusal(403, 'ERR_DID_REVOKED')
      return account ? prekeyBundle(account) : { devices: [] }
    },
  },
]
