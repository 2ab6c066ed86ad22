import {
  asNumber,
  asRecord,
  asText,
  hexToB64,
  type JsonRecord,
  normalizeDid,
} from '../lib/index.ts'
import { askAboutMany, BATCH_LIMIT } from './batch.ts'
import { ownStore } from './own-store.ts'
import { canonical, did16, didToB64, proof, type StorePorts } from './store/index.ts'

export const BATCH_PROFILE_LIMIT = BATCH_LIMIT

/** What everybody may know of an account. Nothing else is there when it does not exist. */
export interface StoreProfile {
  readonly did: string
  readonly exists: boolean
  /** The store's copy: the name service knows better. */
  readonly username?: string
  readonly nickname?: string
  readonly avatarRef?: string
  readonly version?: number
}

/** The store is older than the reading of many profiles at once. */
export class BatchProfileUnavailable extends Error {
  override readonly name = 'BatchProfileUnavailable'

  constructor() {
    super('store 未提供 /v1/profile/batch-get（端点尚未部署）')
  }
}

const putBytes = (did: string, version: number) =>
  canonical('kestro:profile-put:v1', did16(did), version)

function toProfile(did: string, { found, profile }: JsonRecord): StoreProfile {
  if (found !== true || !profile) return { did, exists: false }
  const { username, nickname, avatarUrl, version } = asRecord(profile)
  return {
    did,
    exists: true,
    username: asText(username) || undefined,
    nickname: asText(nickname) || undefined,
    avatarRef: asText(avatarUrl) || undefined,
    version: asNumber(version) || undefined,
  }
}

export type ProfileGateway = ReturnType<typeof createProfileGateway>

export function createProfileGateway(store: StorePorts) {
  const own = ownStore(store, {
    signedOut: 'store 关系:未登录(无设备会话)',
    changed: 'store 资料:设备会话与目标身份不一致',
  })

  async function getProfileStrict(peerDid: string, timeoutMs = 5_000): Promise<StoreProfile> {
    const did = normalizeDid(peerDid)
    const base = await store.resolveStoreForDid(did)
    const body = { did: didToB64(did) }
    const reply = await store.postStore('getProfile', base, '/v1/profile/get', body, { timeoutMs })
    return toProfile(did, reply)
  }

  return {
    getProfileStrict,

    /** Never fails: a profile that cannot be read counts as one that does not exist. */
    getProfile: (peerDid: string): Promise<StoreProfile> =>
      getProfileStrict(peerDid, 20_000).catch(() => ({
        did: normalizeDid(peerDid),
        exists: false,
      })),

    /** Asks one store about accounts that it holds. The answers go by the accounts' hex. */
    async batchGetProfiles(
      base: string,
      dids: readonly string[],
    ): Promise<Map<string, StoreProfile>> {
      const views = await askAboutMany(dids, {
        label: '[relation] 批量资料',
        member: 'did',
        Unavailable: BatchProfileUnavailable,
        send: (hexes) =>
          store.postStore('batchGetProfile', base, '/v1/profile/batch-get', {
            dids: hexes.map(hexToB64),
          }),
      })
      const profiles = [...views].map(
        ([hex, view]) => [hex, toProfile(`did:vq:${hex}`, view)] as const,
      )
      return new Map(profiles.filter(([, { exists }]) => exists))
    },

    /** Without a nickname the stored one is cleared; without an avatar the stored one stays. */
    async putProfile(
      record: { did: string; nickname?: string; avatarRef?: string },
      version = store.serverTimeNow(),
    ): Promise<{ ok: true; version: number }> {
      if (!Number.isSafeInteger(version) || version <= 0) throw new Error('store 资料:版本号无效')
      const { session, ownerDid, base } = await own(record.did)
      await store.postStore('putProfile', base, '/v1/profile/put', {
        profile: {
          did: ownerDid,
          nickname: record.nickname ?? '',
          avatarUrl: record.avatarRef,
          version: String(version),
        },
        ...proof(session, putBytes(session.did, version)),
      })
      return { ok: true, version }
    },
  }
}
