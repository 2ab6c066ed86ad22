import {
  bytesToHex,
  ed25519Sign,
  ed25519Verify,
  generateEd25519KeyPair,
  generateX25519KeyPair,
  hexToBytes,
  type KeyPair,
  randomBytes,
} from '../primitives/index.ts'
import { type DeviceCert, verifyDeviceCert } from './device-cert.ts'
import { holds } from './signing.ts'

export const DEFAULT_OPK_COUNT = 4

export interface DeviceKeys {
  deviceId: string
  /** The device's identity, an Ed25519 key; the prekeys are X25519 keys. */
  ik: KeyPair
  spk: KeyPair
  spkSig: Uint8Array
  opks: KeyPair[]
}

/** What a device publishes, so that others can start a session with it while it is away. */
export interface PreKeyBundle {
  deviceId: string
  ikPub: string
  spkPub: string
  spkSig: string
  opkPubs: string[]
  cert: DeviceCert
}

export function generateDeviceKeys(opkCount = DEFAULT_OPK_COUNT): DeviceKeys {
  if (!Number.isInteger(opkCount) || opkCount < 0) throw new RangeError(`${opkCount} prekeys`)
  const ik = generateEd25519KeyPair()
  const spk = generateX25519KeyPair()
  return {
    deviceId: bytesToHex(randomBytes(16)),
    ik,
    spk,
    spkSig: ed25519Sign(spk.publicKey, ik.secretKey),
    opks: Array.from({ length: opkCount }, generateX25519KeyPair),
  }
}

export const verifySpkSig = (ikPub: string, spkPub: string, spkSig: string): boolean =>
  holds(() => ed25519Verify(hexToBytes(spkSig), hexToBytes(spkPub), hexToBytes(ikPub)))

export const buildPreKeyBundle = (dev: DeviceKeys, cert: DeviceCert): PreKeyBundle => ({
  deviceId: dev.deviceId,
  ikPub: bytesToHex(dev.ik.publicKey),
  spkPub: bytesToHex(dev.spk.publicKey),
  spkSig: bytesToHex(dev.spkSig),
  opkPubs: dev.opks.map(({ publicKey }) => bytesToHex(publicKey)),
  cert,
})

/** Whether the bundle is that of a device of this account, and of this DID where one is given. */
export const verifyPreKeyBundle = (
  { cert, deviceId, ikPub, spkPub, spkSig }: PreKeyBundle,
  accountIkPub: string,
  expectedDid?: string,
): boolean =>
  verifyDeviceCert(cert, accountIkPub) &&
  cert.ikPub === ikPub &&
  cert.deviceId === deviceId &&
  (expectedDid === undefined || cert.did === expectedDid) &&
  verifySpkSig(ikPub, spkPub, spkSig)
