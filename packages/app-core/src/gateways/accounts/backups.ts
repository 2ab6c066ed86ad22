/*
 * Reads, deletes and updates what the stores hold under a backup's index, which may be spread over
 * up to three stores. Every method first lists the places to ask, with the store resolved for the
 * index at the head and the configured swarm stores behind it. It then goes through them one at a
 * time: a read stops at the first hit, while a deletion goes on to the end. A hint is written at
 * the head first and then cleared or switched off in the rest.
 */
import {
  asNumber,
  asRecord,
  asText,
  b64ToHex,
  bytesToB64,
  coreConfig,
  type JsonRecord,
  messageOf,
} from '../../lib/index.ts'
import type { StorePorts } from '../store/index.ts'

/** Proves that the caller owns the wallet or the login that a backup belongs to. */
export type BackupGating =
  | {
      readonly wallet: {
        readonly address: string
        readonly challenge: string
        readonly sigWallet: string
        readonly ephPk: string
        readonly sigEph: string
        readonly maxEpoch: string
        readonly randomness: string
      }
    }
  | {
      readonly oidc: {
        readonly idToken: string
        readonly ephPk: string
        readonly maxEpoch: number
        readonly randomness: string
        readonly sigEph: string
      }
    }

export interface BackupRequest {
  /** 32 bytes in base64. */
  readonly index: string
  readonly gating: BackupGating
}

/** The sealed key and the sealed salt of an account, in base64. */
export interface BackupBlobs {
  readonly encBlob: string
  readonly encSalt: string
}

/** An account's backup and password hint, wherever earlier versions of the network put them. */
export function createBackupStore(
  store: Pick<StorePorts, 'postProto' | 'postStore' | 'resolveStoreForBackupIndex'>,
) {
  const { postProto, postStore, resolveStoreForBackupIndex } = store

  // With A resolved and A and B configured, this gives [A, B]: unset URLs and a repeat of the
  // primary drop out. The resolver wants hex, though requests carry the index in base64.
  async function candidates(index: string): Promise<[primary: string, ...others: string[]]> {
    const primary = await resolveStoreForBackupIndex(b64ToHex(index))
    const { storeSwarm0Url, storeSwarm1Url } = coreConfig()
    const others = [storeSwarm0Url, storeSwarm1Url].filter((url) => url && url !== primary)
    return [primary, ...others]
  }

  return {
    async storeGetBackup(request: BackupRequest): Promise<BackupBlobs | null> {
      for (const base of await candidates(request.index)) {
        const { found, blobs } = await postProto(base, '/v1/backup/get', { ...request })
        // Null at the end means that each candidate answered without a backup, because a failed
        // request rejects the whole call.
        if (found !== true || !blobs) continue
        const { encBlob, encSalt } = asRecord(blobs)
        return { encBlob: asText(encBlob), encSalt: asText(encSalt) }
      }
      return null
    },

    async storeDeleteBackup(request: BackupRequest): Promise<boolean> {
      let any = false
      for (const base of await candidates(request.index)) {
        const { deleted } = await postProto(base, '/v1/backup/delete', { ...request })
        // The request is awaited on its own line, so a success does not skip the stores that
        // remain.
        any ||= deleted === true
      }
      return any
    },

    /** One store keeps the hint; whatever the others still have is taken away. */
    async putPasswordHint(
      index: string,
      { hintEnc, enabled }: { hintEnc: Uint8Array; enabled: boolean },
      gating: BackupGating,
    ): Promise<{ storedAt: number }> {
      const put = async (base: string, hint: JsonRecord): Promise<number> => {
        const body = { index, hint, gating }
        return asNumber((await postStore('pwhint.put', base, '/v1/pwhint/put', body)).storedAt)
      }
      const hint = { hintEnc: bytesToB64(hintEnc), enabled }
      const [primary, ...others] = await candidates(index)
      let storedAt = await put(primary, hint)
      for (const base of others) {
        if (enabled) {
          // The new hint is already stored by now, so a failed cleanup is only logged.
          await put(base, { hintEnc: '', enabled: false }).catch((error) =>
            console.warn(`[pwhint] 清理 ${base} 历史残留失败(不影响本次设置):`, messageOf(error)),
          )
        } else {
          // Switching off must reach every store, so a failure here rejects. An answer of 0 leaves
          // the earlier time in place.
          storedAt = (await put(base, hint)) || storedAt
        }
      }
      return { storedAt }
    },
  }
}
