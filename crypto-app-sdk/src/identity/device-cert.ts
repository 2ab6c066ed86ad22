import {
  bytesToHex,
  ed25519Sign,
  ed25519Verify,
  hexToBytes,
  type KeyPair,
  utf8ToBytes,
} from '../primitives/index.ts'
import { holds } from './signing.ts'

/** The account's word that a device, with this identity key, belongs to its DID. */
export interface DeviceCert {
  deviceId: string
  ikPub: string
  did: string
  sigAcctIK: string
}

/** What an account has to know of a device to certify it. */
export interface DeviceIdentity {
  deviceId: string
  ik: Pick<KeyPair, 'publicKey'>
}

const deviceCertMessage = (ikPub: string, deviceId: string, did: string): Uint8Array =>
  utf8ToBytes(`devicecert:v1:${ikPub}:${deviceId}:${did}`)

export function signDeviceCert(ik: KeyPair, dev: DeviceIdentity, did: string): DeviceCert {
  const { deviceId } = dev
  const ikPub = bytesToHex(dev.ik.publicKey)
  const signature = ed25519Sign(deviceCertMessage(ikPub, deviceId, did), ik.secretKey)
  return { deviceId, ikPub, did, sigAcctIK: bytesToHex(signature) }
}

export const verifyDeviceCert = (cert: DeviceCert, accountIkPub: string): boolean =>
  holds(() => {
    const message = deviceCertMessage(cert.ikPub, cert.deviceId, cert.did)
    return ed25519Verify(hexToBytes(cert.sigAcctIK), message, hexToBytes(accountIkPub))
  })
