import type { Grant, KeyPair } from '@quorl/crypto-app-sdk'
import { bytesToHex } from '../../../lib/index.ts'

/** A pair of keys in hex. */
export interface PrekeyPair {
  readonly sk: string
  readonly pub: string
}

export const toPair = ({ secretKey, publicKey }: KeyPair): PrekeyPair => ({
  sk: bytesToHex(secretKey),
  pub: bytesToHex(publicKey),
})

/** The store hands it out no more, but first messages that used it may still be on their way. */
export interface RetiredPrekey extends PrekeyPair {
  /** On the servers' clock. */
  readonly retiredAt: number
}

/** A signed prekey whose way to the store has begun and may not have ended. */
export interface NextSignedPrekey extends PrekeyPair {
  readonly id: number
  readonly sig: string
}

/**
 * This installation as a device of one account. Keys, ids and signatures are lowercase hex; the
 * signer and identity keys are Ed25519, the prekeys X25519.
 */
export interface DeviceSession {
  readonly did: string
  /** 16 bytes, new for every device that this installation becomes. */
  readonly deviceId: string
  readonly signerSk: string
  readonly signerPub: string
  readonly ikSk: string
  readonly ikPub: string
  readonly spkSk: string
  readonly spkPub: string
  readonly spkSig: string
  /** In the order in which they were made. */
  readonly opks: readonly (PrekeyPair | RetiredPrekey)[]
  readonly grant: Grant
  readonly nextSpk?: NextSignedPrekey
  /** The newest first. */
  readonly oldSpks?: readonly RetiredPrekey[]
  /** The device that is to take this one's place. The store may have put it there already. */
  readonly successor?: DeviceSession
}

type DeviceName = Pick<DeviceSession, 'deviceId' | 'signerPub'>

/** Prekeys change in the life of a device; its id and its signer do not. */
export const isSameDevice = (a: DeviceName, b: DeviceName): boolean =>
  a.deviceId === b.deviceId && a.signerPub === b.signerPub

/** Every signed prekey that a first message may have been sealed to, the likeliest first. */
export const signedPrekeysOf = ({
  spkSk,
  spkPub,
  nextSpk,
  oldSpks = [],
}: DeviceSession): readonly PrekeyPair[] => [
  { sk: spkSk, pub: spkPub },
  ...(nextSpk ? [nextSpk] : []),
  ...oldSpks,
]

const isText = (value: unknown): boolean => typeof value === 'string' && value !== ''

/** Whether a stored record is a whole device of this account. */
export function sessionAuthorizes(
  session: DeviceSession | null | undefined,
  did: string,
): session is DeviceSession {
  if (session?.did !== did) return false
  const { grant, opks, deviceId, signerPub, signerSk, ikPub, ikSk, spkPub, spkSk, spkSig } = session
  return (
    grant?.did === did &&
    grant.signerPub === signerPub &&
    [deviceId, signerPub, signerSk, grant.sigAcctIK, ikPub, ikSk, spkPub, spkSk, spkSig].every(
      isText,
    ) &&
    Array.isArray(opks) &&
    opks.every((opk) => isText(opk?.sk) && isText(opk?.pub))
  )
}
