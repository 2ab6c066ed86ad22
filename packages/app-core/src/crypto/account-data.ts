import { openRemark, sealRemark } from '@quorl/crypto-app-sdk'
import {
  b64ToBytes,
  bytesToB64,
  bytesToHex,
  didKey,
  hexToBytes,
  type JsonRecord,
} from '../lib/index.ts'

// Sealed texts are hex in the toolkit and base64 at the store.
const seal = (pdk: Uint8Array, text: string, purpose: string): string =>
  bytesToB64(hexToBytes(sealRemark(pdk, text, purpose)))

const open = (pdk: Uint8Array, sealed: string, purpose: string): string =>
  openRemark(pdk, bytesToHex(b64ToBytes(sealed)), purpose)

/** What the user notes about a contact. It opens for that contact only. */
export const sealContactRemark = (pdk: Uint8Array, remark: string, peerDid: string): string =>
  seal(pdk, remark, didKey(peerDid))

export const openContactRemark = (pdk: Uint8Array, remarkEnc: string, peerDid: string): string =>
  open(pdk, remarkEnc, didKey(peerDid))

const SETTINGS = 'kestro:settings:v1'

export const sealSettingsBlob = (pdk: Uint8Array, blob: JsonRecord): string =>
  seal(pdk, JSON.stringify(blob), SETTINGS)

/** Null where there are no settings, and where they cannot be read. */
export function openSettingsBlob(
  pdk: Uint8Array,
  settingsEnc: string | null | undefined,
): JsonRecord | null {
  if (!settingsEnc) return null
  try {
    const blob: unknown = JSON.parse(open(pdk, settingsEnc, SETTINGS))
    return typeof blob === 'object' ? (blob as JsonRecord | null) : null
  } catch {
    return null
  }
}
