/*
 * Turns a sealed pair grant into a device session that the caller still has to save. The message
 * is opened with the ephemeral key of the pending offer, then checked against that offer and
 * against the account key from the store, and only then is its app data read. From there the path
 * forks: a suspended device of the account is taken up again, or a new one is described and
 * published. The caller's check runs after the awaits that lead to a further step, so an abandoned
 * attempt stops before it goes on.
 */
import {
  openPairGrant,
  type PairGrant,
  verifyDeviceCert,
  verifyGrant,
  verifyPayloadSig,
} from '@quorl/crypto-app-sdk'
import type { AccountGateway } from '../../../gateways/index.ts'
import { didKey, hexToBytes } from '../../../lib/index.ts'
import type { AccountOrigin } from '../accounts/index.ts'
import {
  type DeviceSession,
  type DeviceSessionManager,
  describeDevice,
  type InstallationPorts,
  type RemarkKeyStore,
  sessionAuthorizes,
} from '../device/index.ts'
import { decodePairData, type RecoveryKey } from './app-data.ts'
import type { PairChannelMessage } from './channel.ts'
import { recoveryKeyBytes } from './recovery-key.ts'
import { type PendingPair, type RequestingOffer, requestsRecoveryKey } from './session.ts'

export interface PairAuthorizationPorts
  extends InstallationPorts,
    Pick<AccountGateway, 'storeGetAccountIK'>,
    Pick<DeviceSessionManager, 'recoverSuspendedDevice' | 'publishDevice'>,
    Pick<RemarkKeyStore, 'storeRemarkPdk'> {}

/** What is still to be saved as the device in use. */
export interface PairedDevice {
  readonly did: string
  readonly session: DeviceSession
  readonly identity: AccountOrigin | null
}

const isSame = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()

/**
 * The sealed message proves only that its sender saw the offer. What counts is the signature of the
 * account's key, as the store has it.
 */
function checkGrant(
  { did, accountIkPub, deviceCert, grant }: PairGrant,
  offer: RequestingOffer,
  account: { readonly accountIkPub: string; readonly valid: boolean },
): void {
  // An empty key from the store would equal an empty one in the grant, so it is refused before the
  // two are compared.
  if (!account.accountIkPub) throw new Error('store 未返回 account-IK,无法核对 controller')
  if (!account.valid) throw new Error('该 DID 已注销/失效,拒绝入网')
  // Both signatures below are checked with the key that the grant itself names. This comparison
  // ties that key to the store's; without it, a sender could sign with a key of its own.
  if (!isSame(account.accountIkPub, accountIkPub)) {
    throw new Error('account-IK 与 store 不一致(疑似伪造授权),已拒绝入网')
  }
  if (!verifyDeviceCert(deviceCert, accountIkPub)) throw new Error('DeviceCert 验签失败')
  if (!verifyGrant(grant, accountIkPub)) throw new Error('Grant 验签失败')
  // The signatures tell who signed, not for whom. The certificate must carry this offer's device
  // id and identity key, the grant its signer key, and both the same DID, or a valid grant for
  // another device would pass.
  const isForThisDevice =
    didKey(deviceCert.did) === didKey(did) &&
    didKey(grant.did) === didKey(did) &&
    isSame(deviceCert.deviceId, offer.deviceId) &&
    isSame(deviceCert.ikPub, offer.deviceIkPub) &&
    isSame(grant.signerPub, offer.signerPub)
  if (!isForThisDevice) throw new Error('扫码授权证书与本次设备或 DID 不匹配')
}

function checkRecoveryKey(
  { did, accountIkPub }: PairGrant,
  offer: RequestingOffer,
  { pdk, signature }: RecoveryKey,
): void {
  // A data key that the offer did not ask for is refused. The signed bytes include the offer's
  // sigD2, so a key signed for an earlier offer fails as well.
  const isSound =
    requestsRecoveryKey(offer) &&
    verifyPayloadSig(accountIkPub, recoveryKeyBytes(did, offer, pdk), hexToBytes(signature))
  if (!isSound) throw new Error('配对恢复凭据验证失败')
}

/** Turns the grant of a signed-in device into a device of the account on this installation. */
export function createPairAuthorization(ports: PairAuthorizationPorts) {
  return {
    /** `assertCurrent` throws once the attempt is no longer wanted. */
    async acceptPairGrant(
      offer: RequestingOffer,
      message: PairChannelMessage,
      { pairEph, signerKey, dev }: PendingPair,
      assertCurrent: () => void = () => {},
    ): Promise<PairedDevice> {
      assertCurrent()
      const pairGrant = openPairGrant(message, pairEph, offer)
      const { did, appData, deviceCert, grant } = pairGrant
      const account = await ports.storeGetAccountIK(did)
      assertCurrent()
      checkGrant(pairGrant, offer, account)
      const { identity, recoveryKey } = decodePairData(appData, did)
      if (recoveryKey) checkRecoveryKey(pairGrant, offer, recoveryKey)

      const suspended = await ports.recoverSuspendedDevice(did)
      assertCurrent()
      if (suspended) {
        // The new grant says nothing about the suspended session, so the grant stored in that
        // session is checked against the account key from the store.
        if (
          !sessionAuthorizes(suspended, did) ||
          !verifyGrant(suspended.grant, account.accountIkPub)
        ) {
          throw new Error('原设备的授权或密钥无法核实，请重试扫码授权')
        }
        if (recoveryKey) await ports.storeRemarkPdk(did, recoveryKey.pdk)
        // On this path the keys made for the offer and the new certificate go unused.
        return { did, session: suspended, identity }
      }

      const vouched = { did, keys: dev, signer: signerKey, cert: deviceCert, grant }
      const { bundle, session } = await describeDevice(vouched, ports)
      assertCurrent()
      const published = await ports.publishDevice(session, bundle)
      assertCurrent()
      if (recoveryKey) {
        // The data key is stored only for a device whose publication succeeded. Without a data
        // key, an unfinished publication does not stop the pairing.
        if (!published) throw new Error('设备登记未完成，请重试扫码授权')
        await ports.storeRemarkPdk(did, recoveryKey.pdk)
      }
      return { did, session, identity }
    },
  }
}
