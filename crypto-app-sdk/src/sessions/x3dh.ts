import { CryptoError } from '../errors.ts'
import { type DeviceKeys, type PreKeyBundle, verifySpkSig } from '../identity/index.ts'
import {
  bytesToHex,
  concatBytes,
  ed25519PublicToX25519,
  ed25519SecretToX25519,
  generateX25519KeyPair,
  hexToBytes,
  hkdfSha256,
  x25519SharedSecret,
} from '../primitives/index.ts'

/** What the responder needs to find the same secret. */
export interface InitMessage {
  /** The initiator's device identity key in its Ed25519 form. */
  ikPub: string
  ekPub: string
  /** The responder's one-time prekey as its bundle writes it, or null where there was none. */
  opkPub: string | null
}

const deriveSk = (terms: readonly Uint8Array[]): Uint8Array =>
  hkdfSha256(concatBytes(...terms), 32, undefined, 'x3dh:v1')

/** The caller has checked that the bundle is that of the account it means. */
export function x3dhInitiate(
  self: Pick<DeviceKeys, 'ik'>,
  peer: Pick<PreKeyBundle, 'ikPub' | 'spkPub' | 'spkSig' | 'opkPubs'>,
): { sk: Uint8Array; initMessage: InitMessage } {
  if (!verifySpkSig(peer.ikPub, peer.spkPub, peer.spkSig)) {
    throw new CryptoError('INVALID_INPUT', '预密钥束 SPK 签名校验失败。')
  }
  const ek = generateX25519KeyPair()
  const spk = hexToBytes(peer.spkPub)
  const terms = [
    x25519SharedSecret(ed25519SecretToX25519(self.ik.secretKey), spk),
    x25519SharedSecret(ek.secretKey, ed25519PublicToX25519(hexToBytes(peer.ikPub))),
    x25519SharedSecret(ek.secretKey, spk),
  ]
  const opkPub = peer.opkPubs[0] ?? null
  if (opkPub !== null) terms.push(x25519SharedSecret(ek.secretKey, hexToBytes(opkPub)))
  return {
    sk: deriveSk(terms),
    initMessage: {
      ikPub: bytesToHex(self.ik.publicKey),
      ekPub: bytesToHex(ek.publicKey),
      opkPub,
    },
  }
}

/** A used one-time prekey stays in the key set: retiring it is the caller's affair. */
export function x3dhRespond(
  self: Pick<DeviceKeys, 'ik' | 'spk' | 'opks'>,
  init: InitMessage,
): { sk: Uint8Array } {
  const ek = hexToBytes(init.ekPub)
  const terms = [
    x25519SharedSecret(self.spk.secretKey, ed25519PublicToX25519(hexToBytes(init.ikPub))),
    x25519SharedSecret(ed25519SecretToX25519(self.ik.secretKey), ek),
    x25519SharedSecret(self.spk.secretKey, ek),
  ]
  if (init.opkPub !== null) {
    const opk = self.opks.find(({ publicKey }) => bytesToHex(publicKey) === init.opkPub)
    if (!opk) throw new CryptoError('INVALID_INPUT', '初始消息指定的 OPK 在本设备不存在。')
    terms.push(x25519SharedSecret(opk.secretKey, ek))
  }
  return { sk: deriveSk(terms) }
}
