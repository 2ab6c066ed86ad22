import { concat, hexToBytes } from '../../lib/index.ts'
import { canonical, did16 } from '../store/index.ts'

/** What proves a request about a device. Its id and the public keys are hex, the time is ms. */

const ofDevice = (tag: string, did: string, deviceId: string, timestamp: number) =>
  canonical(tag, did16(did), hexToBytes(deviceId), timestamp)

export const loginBytes = (did: string, deviceId: string, timestamp: number): Uint8Array =>
  ofDevice('kestro:login:v1', did, deviceId, timestamp)

export const publishBytes = (did: string, deviceId: string, timestamp: number): Uint8Array =>
  ofDevice('kestro:publish:v1', did, deviceId, timestamp)

export const replenishOpkBytes = (timestamp: number, pubs: readonly string[]): Uint8Array =>
  canonical('kestro:opk:v1', timestamp, ...pubs.map(hexToBytes))

export const replaceOpkBytes = (
  did: string,
  deviceId: string,
  timestamp: number,
  pubs: readonly string[],
): Uint8Array =>
  concat(ofDevice('kestro:opk-replace:v1', did, deviceId, timestamp), ...pubs.map(hexToBytes))

export const rotateSpkBytes = (timestamp: number, pub: string): Uint8Array =>
  canonical('kestro:spk-rotate:v1', timestamp, hexToBytes(pub))

/** The account's identity key signs this one, for the device itself may be lost. */
export const revokeDeviceBytes = (did: string, signerPub: string, timestamp: number): Uint8Array =>
  canonical('kestro:revoke-dev:v1', did16(did), hexToBytes(signerPub), timestamp)
