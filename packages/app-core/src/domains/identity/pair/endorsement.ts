/*
 * Lets a device that holds the account vouch for a new one. Each sign-in recovers the account key,
 * proves that it belongs to the expected DID, and signs a device certificate and a grant for the
 * keys in the offer, which are then sealed for that offer. Details of the account, and its data
 * key where requested, travel along as app data. The recovered key lives only for the length of
 * one call and is wiped whether that succeeds or fails.
 */
import {
  deriveRemarkKey,
  type KeyPair,
  type SealedPairGrant,
  sealPairGrant,
  signDeviceCert,
  signGrant,
  signPayload,
  wipeAccountIk,
} from '@quorl/crypto-app-sdk'
import {
  accountSeedOidc,
  accountSeedWallet,
  bytesToHex,
  decodeJwtClaims,
  didFromAccountSeed,
  hexToBytes,
  messageOf,
  type OidcKind,
  type WalletCreationChain,
} from '../../../lib/index.ts'
import type { AccountOrigin } from '../accounts/index.ts'
import type { RemarkKeyStore } from '../device/index.ts'
import {
  type LoginMaterial,
  type OidcLogin,
  oidcLogin,
  type RecoveredIdentity,
  type WalletIdentity,
  type WalletLogin,
} from '../recovery/index.ts'
import { encodePairAppData, isEmailShaped, isSameDid, type RecoveryKey } from './app-data.ts'
import { recoveryKeyBytes } from './recovery-key.ts'
import { type RequestingOffer, requestsRecoveryKey } from './session.ts'

type AccountKey = Pick<RecoveredIdentity, 'ik' | 'salt'>

export interface PairEndorsementPorts
  extends Pick<RemarkKeyStore, 'cacheRemarkPdk'>,
    Pick<WalletIdentity, 'syncWalletCreationChain'> {
  recoverOidcIdentity(input: OidcLogin, password: string): Promise<AccountKey>
  recoverWalletIdentity(input: WalletLogin): Promise<AccountKey>
}

/**
 * Derives the data key from the account key and signs it together with the DID and the offer,
 * which is what the new device verifies before it stores the key.
 */
function signedDataKey(ik: KeyPair, did: string, offer: RequestingOffer): RecoveryKey {
  const key = deriveRemarkKey(ik)
  const pdk = bytesToHex(key)
  // The hex text has been made by now, so the raw bytes can be overwritten.
  key.fill(0)
  return { pdk, signature: bytesToHex(signPayload(ik, recoveryKeyBytes(did, offer, pdk))) }
}

function sealAuthorization(
  ik: KeyPair,
  did: string,
  offer: RequestingOffer,
  identity: AccountOrigin | undefined,
): SealedPairGrant {
  const { deviceId, deviceIkPub, signerPub } = offer
  // Without an identity there is no app data to carry the key, so the request is not even looked
  // at. With one, a malformed or wrongly signed request throws here and nothing is sealed.
  const recoveryKey =
    identity && requestsRecoveryKey(offer) ? signedDataKey(ik, did, offer) : undefined
  // The offer gives only the public half of the device's identity key, and the certificate needs
  // no more.
  const device = { deviceId, ik: { publicKey: hexToBytes(deviceIkPub) } }
  const pairGrant = {
    did,
    accountIkPub: bytesToHex(ik.publicKey),
    deviceCert: signDeviceCert(ik, device, did),
    grant: signGrant(ik, signerPub, did),
    appData: identity && encodePairAppData(did, identity, recoveryKey),
  }
  return sealPairGrant(pairGrant, offer)
}

/**
 * The DID is computed anew from the login and the salt. Someone who signs in with a different
 * account ends here, before anything is signed.
 */
function assertSameAccount(seed: bigint, did: string): void {
  if (!isSameDid(didFromAccountSeed(seed), did)) {
    throw new Error('重认证身份与当前 DID 不一致，拒绝扫码授权')
  }
}

/** The side of a device that holds the account: it signs in again and vouches for the new one. */
export function createPairEndorsement(ports: PairEndorsementPorts) {
  /** What is known of the chain may be old; that is no reason to refuse the new device. */
  async function currentChain(
    ik: KeyPair,
    did: string,
    known: WalletCreationChain | undefined,
  ): Promise<WalletCreationChain | undefined> {
    let chain = known
    try {
      await ports.cacheRemarkPdk(ik, did)
      // The chain is replaced as soon as the sync hands one over, so a later failure still returns
      // the newest one received, and otherwise the known one.
      const apply = (next: WalletCreationChain) => {
        chain = next
      }
      await ports.syncWalletCreationChain(did, known, apply, () => true)
    } catch (error) {
      console.warn('[wallet-identity] pairing chain refresh failed; retaining known metadata', {
        did,
        message: messageOf(error),
      })
    }
    return chain
  }

  return {
    /** `issuer` stands in for a token that names no issuer. The offer has been verified. */
    async endorseDeviceOidc(
      material: LoginMaterial,
      idToken: string,
      kind: OidcKind,
      issuer: string,
      did: string,
      offer: RequestingOffer,
      password = '',
      pairIdentity?: AccountOrigin,
    ): Promise<SealedPairGrant> {
      const login = oidcLogin(material, idToken, kind, issuer)
      const { sub, aud, iss } = login
      const { ik, salt } = await ports.recoverOidcIdentity(login, password)
      // Everything that uses the key stays inside this block, so that a mismatch of accounts also
      // ends in the wipe.
      try {
        assertSameAccount(accountSeedOidc(kind, sub, aud, iss, salt), did)
        const email = decodeJwtClaims(idToken).email?.trim() ?? ''
        // A token without a usable email still pairs; the owner is then left undefined.
        const owner = isEmailShaped(email) ? email : undefined
        // Only the presence of `pairIdentity` counts here, as method and owner come from the fresh
        // login. An offer that carries a request gets the identity even without it.
        const isAsked = pairIdentity || 'recoveryKeyRequest' in offer
        return sealAuthorization(ik, did, offer, isAsked ? { method: kind, owner } : undefined)
      } finally {
        wipeAccountIk(ik)
      }
    },

    async endorseDeviceWallet(
      input: WalletLogin,
      did: string,
      offer: RequestingOffer,
      pairIdentity?: AccountOrigin,
    ): Promise<SealedPairGrant> {
      const { ik, salt } = await ports.recoverWalletIdentity(input)
      try {
        assertSameAccount(accountSeedWallet(input.address, salt), did)
        // With neither an identity nor a request the grant goes out without app data, and the
        // chain is not refreshed.
        if (!pairIdentity && !('recoveryKeyRequest' in offer)) {
          return sealAuthorization(ik, did, offer, undefined)
        }
        // This must be awaited inside the block, because the refresh still uses the key that is
        // wiped at its end.
        const creationChain = await currentChain(ik, did, pairIdentity?.creationChain)
        const { walletId } = pairIdentity ?? {}
        // The owner is the address that has just signed in; only the wallet id and the chain are
        // taken from what was known before.
        const identity = {
          method: 'wallet',
          owner: input.address,
          walletId,
          creationChain,
        } as const
        return sealAuthorization(ik, did, offer, identity)
      } finally {
        wipeAccountIk(ik)
      }
    },
  }
}
