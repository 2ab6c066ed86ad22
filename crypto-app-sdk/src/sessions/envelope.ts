import { CryptoError } from '../errors.ts'
import { type Grant, signPayload, verifyGrant, verifyPayloadSig } from '../identity/index.ts'
import {
  aeadDecrypt,
  aeadEncrypt,
  type KeyPair,
  randomBytes,
  utf8ToBytes,
} from '../primitives/index.ts'
import { type RatchetMessage, ratchetEncrypt, stepsTo, tryMessage } from './ratchet.ts'
import type { RatchetSession } from './ratchet-session.ts'

/** One sealed body, and its key once for each device that may read it. */
export interface Bundle {
  senderId: string
  body: Uint8Array
  bodyNonce: Uint8Array
  wraps: RatchetMessage[]
  /** Covers the body alone. */
  sigSigner: Uint8Array
  grant: Grant
}

/**
 * Nobody signs the wraps, so anybody can add some that cost thousands of chain steps each. All
 * together may cost as much as this many steps, some 0.2 s: enough for 1,600 devices, or for 48
 * that are all a thousand messages ahead.
 */
const MAX_STEPS = 50_000

/** Trying a wrap takes a key exchange; one that opens, also the decryption of the body. */
const STEPS_PER_WRAP = 30
const BODY_BYTES_PER_STEP = 3000

const bodyAad = (senderId: string): Uint8Array => utf8ToBytes(`envelope:v1:${senderId}`)

export function sealEnvelope(
  plaintext: Uint8Array,
  sessions: readonly RatchetSession[],
  signerKey: KeyPair,
  grant: Grant,
): Bundle {
  if (sessions.length === 0) {
    throw new CryptoError('INVALID_INPUT', '数字信封至少需要一台目标设备。')
  }
  const contentKey = randomBytes(32)
  const bodyNonce = randomBytes(24)
  const body = aeadEncrypt(contentKey, bodyNonce, plaintext, bodyAad(grant.did))
  const sigSigner = signPayload(signerKey, body)
  const wraps = sessions.map((session) => ratchetEncrypt(session, contentKey))
  return { senderId: grant.did, body, bodyNonce, wraps, sigSigner, grant }
}

/** Finds the wrap for this device by trying. The session moves only when the body opened. */
export function openEnvelope(
  bundle: Bundle,
  session: RatchetSession,
  senderAccountIkPub: string,
): Uint8Array {
  const { body, grant, sigSigner } = bundle
  if (!verifyGrant(grant, senderAccountIkPub)) {
    throw new CryptoError('INVALID_INPUT', 'Grant 未链回该 account-IK。')
  }
  if (!verifyPayloadSig(grant.signerPub, body, sigSigner)) {
    throw new CryptoError('INVALID_INPUT', '发送方 sig_signer 校验失败。')
  }
  // The cheapest first: those of devices that are far ahead would use up the steps.
  const wraps = bundle.wraps
    .map((wrap) => ({ ...wrap, cost: STEPS_PER_WRAP + stepsTo(session, wrap.header) }))
    .sort((a, b) => a.cost - b.cost)
  let steps = 0
  for (const { header, ct, cost } of wraps) {
    steps += cost
    if (steps > MAX_STEPS) break
    const wrap = attempt(() => tryMessage(session, header, ct))
    if (!wrap) continue
    steps += body.length / BODY_BYTES_PER_STEP
    const plaintext = attempt(() =>
      aeadDecrypt(wrap.plaintext, bundle.bodyNonce, body, bodyAad(bundle.senderId)),
    )
    if (!plaintext) continue
    wrap.accept()
    return plaintext
  }
  throw new CryptoError('INVALID_INPUT', '本设备在该 bundle 中无可解的 wrap。')
}

/** A wrap that fails is meant for another device, or damaged: nobody can tell which. */
function attempt<T>(open: () => T): T | undefined {
  try {
    return open()
  } catch {
    return undefined
  }
}
