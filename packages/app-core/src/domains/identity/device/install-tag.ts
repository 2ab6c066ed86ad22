/*
 * Derives a stable tag from an account and an installation id by hashing both under a fixed domain
 * text.
 */
import { sha256 } from '@quorl/crypto-app-sdk'
import { bytesToB64, concat, didHex, hexToBytes, utf8 } from '../../../lib/index.ts'

const DOMAIN = utf8('kestro:install-tag:v1')

/** Tells the store which devices of an account came from one installation, and nobody else. */
export function computeInstallTag(did: string, installIdHex: string): Uint8Array {
  const [account, install] = [hexToBytes(didHex(did)), hexToBytes(installIdHex)]
  if (account.length !== 16 || install.length !== 16) {
    throw new Error(
      `installTag: want a 16-byte DID and install id, got ${account.length} and ${install.length}`,
    )
  }
  // Both ids are exactly 16 bytes here, 32 hex digits each, so the joined input can be divided in
  // only one way.
  return sha256(concat(DOMAIN, account, install))
}

export const createInstallTag = (ports: { getInstallDeviceId(): Promise<string> }) => ({
  computeInstallTag,
  installTagB64: async (did: string): Promise<string> =>
    bytesToB64(computeInstallTag(did, await ports.getInstallDeviceId())),
})
