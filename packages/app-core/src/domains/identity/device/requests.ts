/*
 * Builds the JSON bodies of a device's signed requests. Each builder makes the canonical bytes for
 * its own operation, and a shared helper joins the members with the account, the time and a proof
 * over those bytes. Keys and ids are held as hex; the canonical encoders take them that way, while
 * the body carries them in base64.
 */
import {
  did16,
  loginBytes,
  proof,
  publishBytes,
  replaceOpkBytes,
  replenishOpkBytes,
  rotateSpkBytes,
} from '../../../gateways/index.ts'
import { bytesToB64, hexToB64, type JsonRecord } from '../../../lib/index.ts'
import type { DeviceBundle } from './device-bundle.ts'
import type { DeviceSession, NextSignedPrekey } from './device-session.ts'

/** What a device asks of its account's store, signed for this one moment. */

/** A public one-time prekey in hex, under the number that the store knows it by. */
export interface NumberedPrekey {
  readonly id: number
  readonly pub: string
}

/**
 * The caller must have put the same timestamp into the canonical bytes, since the body states it
 * separately, as a decimal string. The proof is spread last, so its members would win over others
 * of the same name.
 */
function request(
  session: DeviceSession,
  timestamp: number,
  canonical: Uint8Array,
  members: JsonRecord,
): JsonRecord {
  const did = bytesToB64(did16(session.did))
  return { did, ...members, timestamp: String(timestamp), ...proof(session, canonical) }
}

const deviceId = (session: DeviceSession) => hexToB64(session.deviceId)

export const loginRequest = (session: DeviceSession, now: number): JsonRecord =>
  request(session, now, loginBytes(session.did, session.deviceId, now), {
    deviceId: deviceId(session),
  })

export const publishRequest = (
  session: DeviceSession,
  now: number,
  device: DeviceBundle,
): JsonRecord => request(session, now, publishBytes(session.did, session.deviceId, now), { device })

const withOpks = (session: DeviceSession, batch: readonly NumberedPrekey[]) => ({
  deviceId: deviceId(session),
  oneTimePrekeys: batch.map(({ id, pub }) => ({ id, pub: hexToB64(pub) })),
})

/**
 * Keeps the order of the batch, so the signed list of keys runs parallel to the oneTimePrekeys in
 * the body.
 */
const pubsOf = (batch: readonly NumberedPrekey[]) => batch.map(({ pub }) => pub)

export const replenishRequest = (
  session: DeviceSession,
  now: number,
  batch: readonly NumberedPrekey[],
): JsonRecord =>
  request(session, now, replenishOpkBytes(now, pubsOf(batch)), withOpks(session, batch))

/**
 * The body has the same shape as in replenishRequest. The difference lies in the canonical bytes,
 * which here also take in the account and the device, so the two encoders cannot be swapped.
 */
export const replaceRequest = (
  session: DeviceSession,
  now: number,
  batch: readonly NumberedPrekey[],
): JsonRecord => {
  const canonical = replaceOpkBytes(session.did, session.deviceId, now, pubsOf(batch))
  return request(session, now, canonical, withOpks(session, batch))
}

export const rotateRequest = (
  session: DeviceSession,
  now: number,
  { id, pub, sig }: NextSignedPrekey,
): JsonRecord =>
  request(session, now, rotateSpkBytes(now, pub), {
    deviceId: deviceId(session),
    signedPrekey: { id, pub: hexToB64(pub), sig: hexToB64(sig) },
  })
