import {
  type DeviceKeys,
  type InitMessage,
  initRatchet,
  type PreKeyBundle,
  type RatchetSession,
  type Bundle as SealedBundle,
  x3dhInitiate,
} from '@quorl/crypto-app-sdk'
import { did16 } from '../../../../gateways/index.ts'
import { bytesToHex, hexToBytes } from '../../../../lib/index.ts'
import type { Bundle } from '../../../../lib/proto/index.ts'
import { orderWrapsForDevice } from './recipients.ts'
import { packWrap, unpackWrap, type WrapTarget } from './wrap.ts'

export const bytesToDid = (bytes: Uint8Array): string => `did:vq:${bytesToHex(bytes)}`

/** The targets stand in the order of the sessions that the bundle was sealed for. */
export const sdkBundleToWire = (
  { senderId, body, bodyNonce, wraps, sigSigner, grant }: SealedBundle,
  targets: readonly WrapTarget[],
): Bundle => ({
  senderId: did16(senderId),
  body,
  bodyNonce,
  wraps: wraps.map((wrap, index) => packWrap(wrap, targets[index])),
  sigSigner,
  grant: {
    signerPub: hexToBytes(grant.signerPub),
    did: did16(grant.did),
    sigAcctIk: hexToBytes(grant.sigAcctIK),
  },
})

/** Holds only the wraps that this device should try. */
export function wireBundleToSdk(
  { senderId, body, bodyNonce = new Uint8Array(), wraps, sigSigner, grant }: Bundle,
  myDeviceIdHex: string,
): SealedBundle {
  if (!grant) throw new Error('wire bundle 缺 grant')
  return {
    senderId: bytesToDid(senderId),
    body,
    bodyNonce,
    wraps: orderWrapsForDevice(wraps, myDeviceIdHex).map(unpackWrap),
    sigSigner,
    grant: {
      signerPub: bytesToHex(grant.signerPub),
      did: bytesToDid(grant.did),
      sigAcctIK: bytesToHex(grant.sigAcctIk),
    },
  }
}

/** The caller has checked that the bundle is that of the device it means. */
export function initiateSession(
  self: Pick<DeviceKeys, 'ik'>,
  peer: PreKeyBundle,
): { session: RatchetSession; init: InitMessage } {
  const { sk, initMessage: init } = x3dhInitiate(self, peer)
  const peerDhPub = hexToBytes(peer.spkPub)
  return { session: initRatchet({ role: 'initiator', sk, peerDhPub }), init }
}
