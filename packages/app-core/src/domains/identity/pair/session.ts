import {
  createPairOffer,
  type DeviceKeys,
  generateDeviceKeys,
  generateSignerKey,
  type KeyPair,
  PAIR_OFFER_VERSION,
  type PairOffer,
  signPayload,
  verifyPairOffer,
  verifyPayloadSig,
} from '@quorl/crypto-app-sdk'
import { bytesToHex, hexToBytes, parseJson, utf8 } from '../../../lib/index.ts'

const PAIR_EXPIRY_MS = 120_000

export interface RequestingOffer extends PairOffer {
  /** Asks for the account data key too, signed by the new device. */
  readonly recoveryKeyRequest?: string
}

/** The secrets behind one offer. Whoever releases them overwrites them with zeros. */
export interface PendingPair {
  readonly signerKey: KeyPair
  readonly dev: DeviceKeys
  readonly pairEph: KeyPair
  readonly channelId: string
  readonly deviceId: string
}

const requestBytes = ({ sigD2 }: PairOffer) => utf8(`quorl:pair-recovery-request:v1:${sigD2}`)

/** Fails on a request that the new device did not make. */
export function requestsRecoveryKey(offer: RequestingOffer): boolean {
  if (!('recoveryKeyRequest' in offer)) return false
  const request: unknown = offer.recoveryKeyRequest
  const isSound =
    typeof request === 'string' &&
    /^[0-9a-f]{128}$/.test(request) &&
    verifyPayloadSig(offer.signerPub, requestBytes(offer), hexToBytes(request))
  if (!isSound) throw new Error('配对恢复请求验证失败')
  return true
}

function parseAndVerifyOffer(qr: string, nowMs: number): RequestingOffer | null {
  const offer = parseJson(qr) as Partial<RequestingOffer> | null | undefined
  const isSound =
    offer?.v === PAIR_OFFER_VERSION &&
    offer.channelId &&
    offer.signerPub &&
    offer.sigD2 &&
    typeof offer.expiry === 'number' &&
    offer.expiry >= nowMs &&
    verifyPairOffer(offer as PairOffer)
  return isSound ? (offer as RequestingOffer) : null
}

export type PairSessionManager = ReturnType<typeof createPairSessionManager>

/** The offer that this installation makes to become a device, and the one that it has scanned. */
export function createPairSessionManager(deviceLabel: () => string) {
  let pending: PendingPair | null = null
  let scanned: RequestingOffer | null = null

  return {
    /** The earlier offer's secrets are still its owner's to release. */
    createPairSession(nowMs: number, deviceId?: string): { offer: RequestingOffer; qr: string } {
      const signerKey = generateSignerKey()
      const dev = generateDeviceKeys()
      if (deviceId !== undefined && /^[0-9a-f]{32}$/.test(deviceId)) dev.deviceId = deviceId
      const { offer, pairEph } = createPairOffer(signerKey, dev, nowMs + PAIR_EXPIRY_MS)
      const recoveryKeyRequest = bytesToHex(signPayload(signerKey, requestBytes(offer)))
      const requesting = { ...offer, recoveryKeyRequest }
      pending = { signerKey, dev, pairEph, channelId: offer.channelId, deviceId: dev.deviceId }
      return { offer: requesting, qr: JSON.stringify({ ...requesting, label: deviceLabel() }) }
    },

    getPendingPair: () => pending,
    setPendingPair(next: PendingPair | null): void {
      pending = next
    },

    parseAndVerifyOffer,
    getScannedOffer: () => scanned,
    setScannedOffer(next: RequestingOffer | null): void {
      scanned = next
    },
  }
}
