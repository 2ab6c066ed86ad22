/*
 * Plays both sides of a pairing: a device that holds the account endorses an offer, and a new
 * device accepts or refuses the grant. Keys, signatures and sealing come from the real SDK, while
 * the store, the identity recovery and the publishing are stubs that a test can replace one by
 * one. The first group goes through whole endorsements; the second builds grants by hand, spoils
 * one thing in each and expects a particular refusal.
 */
import {
  generateAccountIk,
  generateSignerKey,
  type KeyPair,
  type PairGrant,
  sealPairGrant,
  signDeviceCert,
  signGrant,
  signPayload,
} from '@quorl/crypto-app-sdk'
import { describe, expect, it } from 'vitest'
import {
  accountSeedOidc,
  accountSeedWallet,
  bytesToHex,
  didFromAccountSeed,
  hexToBytes,
} from '../../../lib/index.ts'
import { type DeviceSession, prepareZkMaterial } from '../device/index.ts'
import {
  createPairAuthorization,
  createPairEndorsement,
  createPairSessionManager,
  encodePairAppData,
  type PairAuthorizationPorts,
  type PairEndorsementPorts,
  type PendingPair,
  type RequestingOffer,
} from './index.ts'
import { recoveryKeyBytes } from './recovery-key.ts'

const address = `0x${'c4'.repeat(20)}`
const salt = '7'
/**
 * Derived from the same address and salt that the stubs work with, so a wallet login leads to
 * exactly this account.
 */
const walletDid = didFromAccountSeed(accountSeedWallet(address, salt))

/** A new device that has shown its offer, before a store that knows this account key. */
function newDevice(accountIk: KeyPair, ports: Partial<PairAuthorizationPorts> = {}) {
  const sessions = createPairSessionManager(() => 'desk')
  const { offer } = sessions.createPairSession(Date.now())
  const pending = sessions.getPendingPair() as PendingPair
  // Collects each account and data key that the new device keeps, so a test can also show that
  // nothing was kept.
  const stored: string[][] = []
  const { acceptPairGrant } = createPairAuthorization({
    deviceLabel: () => 'desk',
    deviceFormFactor: () => 'DEVICE_FORM_FACTOR_DESKTOP',
    installTagB64: async () => 'tag',
    // The store's key is put in upper case, so accepting a grant depends on a comparison that
    // ignores the case of hex.
    storeGetAccountIK: async () => ({
      accountIkPub: bytesToHex(accountIk.publicKey).toUpperCase(),
      valid: true,
    }),
    recoverSuspendedDevice: async () => null,
    publishDevice: async () => true,
    async storeRemarkPdk(did, pdk) {
      stored.push([did, pdk])
    },
    ...ports,
  })
  return { offer, pending, stored, acceptPairGrant }
}

describe('a device that holds the account', () => {
  // Both ways of recovery hand out the caller's own key object, not a copy, which lets a test look
  // at the secret key afterwards.
  const endorsement = (ik: KeyPair, ports: Partial<PairEndorsementPorts> = {}) =>
    createPairEndorsement({
      recoverOidcIdentity: async () => ({ ik, salt }),
      recoverWalletIdentity: async () => ({ ik, salt }),
      cacheRemarkPdk: async () => {},
      syncWalletCreationChain: async () => {},
      ...ports,
    })
  // The empty signature will do, because the stub for wallet recovery does not look at it.
  const wallet = { address, web3SignChallenge: async () => new Uint8Array() }

  it('lets another in by its wallet, with the chain that the account settles on', async () => {
    const ik = generateAccountIk()
    const { offer, pending, stored, acceptPairGrant } = newDevice({ ...ik })
    const { endorseDeviceWallet } = endorsement(ik, {
      async syncWalletCreationChain(_did, _known, apply) {
        // Applies a chain and then fails. The grant must still be made, and with Polygon in place
        // of the known ETH: what was applied before the error counts.
        apply('Polygon')
        throw new Error('offline')
      },
    })
    const known = { walletId: 'okx', creationChain: 'ETH' } as const
    const grant = await endorseDeviceWallet(wallet, walletDid, offer, known)

    const { did, session, identity } = await acceptPairGrant(offer, grant, pending)
    expect([did, session.deviceId]).toEqual([walletDid, offer.deviceId])
    const origin = { method: 'wallet', owner: address, walletId: 'okx', creationChain: 'Polygon' }
    expect(identity).toEqual(origin)
    // The data key differs from run to run, so only its form can be compared.
    expect(stored).toEqual([[walletDid, expect.stringMatching(/^[0-9a-f]{64}$/)]])
    // The endorsement has to overwrite the recovered secret key in place once it is done; 32 zero
    // bytes show that it did.
    expect(ik.secretKey).toEqual(new Uint8Array(32))
  })

  it('lets another in by the login of a provider', async () => {
    const ik = generateAccountIk()
    const { offer, pending, acceptPairGrant } = newDevice({ ...ik })
    const claims = { sub: 's', aud: 'a', email: ' a@b.c ' }
    // A token with only its middle part filled, the claims in base64 without padding. Header and
    // signature stay empty.
    const token = ['', btoa(JSON.stringify(claims)).replaceAll('=', ''), ''].join('.')
    // Must be built from the same provider, subject, audience, issuer and salt as the login, or
    // the endorsement would refuse it as another account.
    const did = didFromAccountSeed(accountSeedOidc('google', 's', 'a', 'issuer', salt))
    const grant = await endorsement(ik).endorseDeviceOidc(
      prepareZkMaterial(),
      token,
      'google',
      'issuer',
      did,
      offer,
    )
    const { identity } = await acceptPairGrant(offer, grant, pending)
    expect(identity).toEqual({ method: 'google', owner: 'a@b.c' })
  })

  it('refuses when the login leads to another account, and keeps no key', async () => {
    const ik = generateAccountIk()
    const { offer } = newDevice(ik)
    // The login leads to walletDid, but the grant is asked for an account of zeros.
    const refused = endorsement(ik).endorseDeviceWallet(wallet, `did:vq:${'0'.repeat(32)}`, offer)
    await expect(refused).rejects.toThrow('重认证身份与当前 DID 不一致')
    // The secret key has to be wiped on the failing path as well.
    expect(ik.secretKey).toEqual(new Uint8Array(32))
  })
})

describe('a new device refuses', () => {
  // One key can serve all the cases here because they sign with it directly. An endorsement would
  // wipe it and spoil the cases after it.
  const ik = generateAccountIk()
  const other = generateAccountIk()
  const did = walletDid
  // Belongs to no offer, so a grant for it is well signed but names the wrong signer.
  const signerPub = bytesToHex(generateSignerKey().publicKey)
  const deviceOf = ({ deviceId, deviceIkPub }: RequestingOffer) => ({
    deviceId,
    ik: { publicKey: hexToBytes(deviceIkPub) },
  })
  // The signature covers the account, the offer and the data key. A wrong signer still passes the
  // encoder, which checks the form alone, so the refusal has to come from acceptPairGrant.
  const dataKey = (by: KeyPair, offer: RequestingOffer) => {
    const pdk = 'a'.repeat(64)
    const signature = bytesToHex(signPayload(by, recoveryKeyBytes(did, offer, pdk)))
    return encodePairAppData(did, { method: 'google' }, { pdk, signature })
  }
  const answering = (accountIkPub: string, valid = true): Partial<PairAuthorizationPorts> => ({
    storeGetAccountIK: async () => ({ accountIkPub, valid }),
  })

  // Each row gives a name, a part of the expected message, the change to a valid grant and, where
  // needed, other ports. The rows without a change fail through their ports alone.
  it.each<
    [
      string,
      string,
      (offer: RequestingOffer) => Partial<PairGrant>,
      Partial<PairAuthorizationPorts>?,
    ]
  >([
    ['an account that the store does not know', '无法核对', () => ({}), answering('', false)],
    ['a revoked account', '已注销', () => ({}), answering(bytesToHex(ik.publicKey), false)],
    ['another account key', '疑似伪造', () => ({}), answering(bytesToHex(other.publicKey))],
    [
      'a certificate by another key',
      'DeviceCert 验签失败',
      (offer) => ({ deviceCert: signDeviceCert(other, deviceOf(offer), did) }),
    ],
    [
      'a grant by another key',
      'Grant 验签失败',
      (offer) => ({ grant: signGrant(other, offer.signerPub, did) }),
    ],
    [
      'a certificate for another device',
      '与本次设备或 DID 不匹配',
      (offer) => ({
        deviceCert: signDeviceCert(ik, { ...deviceOf(offer), deviceId: '00'.repeat(16) }, did),
      }),
    ],
    [
      'a grant for another signer',
      '与本次设备或 DID 不匹配',
      () => ({ grant: signGrant(ik, signerPub, did) }),
    ],
    [
      'a grant for another account',
      '与本次设备或 DID 不匹配',
      (offer) => ({ grant: signGrant(ik, offer.signerPub, `did:vq:${'0'.repeat(32)}`) }),
    ],
    [
      'a data key by another key',
      '配对恢复凭据验证失败',
      (offer) => ({ appData: dataKey(other, offer) }),
    ],
    [
      'to come back as a device that the account did not vouch for',
      '原设备的授权或密钥无法核实',
      () => ({}),
      { recoverSuspendedDevice: async (did) => ({ did }) as DeviceSession },
    ],
    [
      'a data key whose device could not be registered',
      '设备登记未完成',
      (offer) => ({ appData: dataKey(ik, offer) }),
      { publishDevice: async () => false },
    ],
  ])('%s', async (_, why, change, ports) => {
    const { offer, pending, stored, acceptPairGrant } = newDevice(ik, ports)
    // Valid as it stands; the change is spread last, so it replaces only the members that its row
    // names.
    const grant = {
      did,
      accountIkPub: bytesToHex(ik.publicKey),
      deviceCert: signDeviceCert(ik, deviceOf(offer), did),
      grant: signGrant(ik, offer.signerPub, did),
      ...change(offer),
    }
    const accepted = acceptPairGrant(offer, sealPairGrant(grant, offer), pending)
    await expect(accepted).rejects.toThrow(why)
    // This matters most for the last row: its data key is properly signed, yet it may not be
    // stored, since the device was not registered.
    expect(stored).toEqual([])
  })

  it('a grant that nobody waits for any more, before the store hears of the device', async () => {
    const published: string[] = []
    const { offer, pending, acceptPairGrant } = newDevice(ik, {
      async publishDevice({ deviceId }) {
        published.push(deviceId)
        return true
      },
    })
    const grant = {
      did,
      accountIkPub: bytesToHex(ik.publicKey),
      deviceCert: signDeviceCert(ik, deviceOf(offer), did),
      grant: signGrant(ik, offer.signerPub, did),
    }
    // The checks see 3, 2, 1 and then 0, so the first three pass and the fourth throws. The test
    // therefore needs at least four checks, with the fourth before publishDevice is called. Later
    // ones would see negative numbers and pass, so the error must not be swallowed.
    let left = 3
    const assertCurrent = () => {
      if (left-- === 0) throw new Error('cancelled')
    }
    const message = sealPairGrant(grant, offer)
    const accepted = acceptPairGrant(offer, message, pending, assertCurrent)
    await expect(accepted).rejects.toThrow('cancelled')
    expect(published).toEqual([])
  })
})
