import type { NameGateway, NameOutcome, ProfileGateway } from '../../../gateways/index.ts'
import { asNumber, asRecord, hasCode, messageOf, normalizeDid, sleep } from '../../../lib/index.ts'
import type { MyProfileRecord } from './profile-record.ts'

export type PublicFields = Pick<MyProfileRecord, 'nickname' | 'avatarRef'>

export interface ProfileServicePorts
  extends Pick<
      NameGateway,
      'claimUsername' | 'releaseUsername' | 'renameUsername' | 'resolveIdentity'
    >,
    Pick<ProfileGateway, 'getProfile' | 'getProfileStrict' | 'putProfile'> {}

const VERIFY_TIMEOUT_MS = 5_000
const RETRY_DELAY_MS = 1_000

/** For the log. */
export function failureOf(error: unknown) {
  const { code, status } = asRecord(error)
  return { code, status, message: messageOf(error) }
}

/** After such a failure, the store may have taken the write all the same. */
function mayHaveArrived(error: unknown): boolean {
  const status = asNumber(asRecord(error).status)
  const isBusy = status === 429 || status >= 500
  return isBusy || hasCode(error, 'ERR_TIMEOUT', 'ERR_NETWORK', 'ERR_SERVER', 'ERR_RATE_LIMITED')
}

export function assertSameIdentity(isCurrent: () => boolean): void {
  if (!isCurrent()) throw new Error('头像保存时身份已切换')
}

export type ProfileService = ReturnType<typeof createProfileService>

/** The own profile where others see it: the username at the name service, the rest at the store. */
export function createProfileService(ports: ProfileServicePorts) {
  const { getProfileStrict, putProfile, resolveIdentity } = ports

  /** Without a nickname the published one goes; without a reference the published avatar stays. */
  const pushProfile = (did: string, { nickname, avatarRef }: PublicFields, version?: number) =>
    putProfile({ did: normalizeDid(did), nickname: nickname?.trim(), avatarRef }, version)

  async function readBack(did: string) {
    try {
      return await getProfileStrict(did, VERIFY_TIMEOUT_MS)
    } catch (error) {
      console.warn('[profile] 头像资料写入结果核实失败:', failureOf(error))
    }
  }

  return {
    getProfileStrict,
    pushProfile,
    pushNickname: (did: string, nickname: string) => pushProfile(did, { nickname }),

    /**
     * `previous` counts only where the name service doesn't tell. `commit` comes before the name
     * service is asked to write, and may still refuse.
     */
    async setUsernameOnNs(
      did: string,
      previous?: string,
      next = '',
      commit = () => {},
    ): Promise<NameOutcome> {
      const wanted = next.trim().replace(/^@/, '')
      const present = (await resolveIdentity(did))?.username ?? previous
      if (wanted === (present ?? '')) return { ok: true }
      commit()
      if (wanted === '') return ports.releaseUsername()
      return present ? ports.renameUsername(wanted) : ports.claimUsername(wanted)
    },

    /** Completes once the store is known to have the avatar, also where its answer was lost. */
    async pushAvatarProfileWithRetry(
      did: string,
      fields: PublicFields,
      version: number,
      isCurrent: () => boolean,
    ): Promise<{ ok: true; version: number }> {
      for (let isRetry = false; ; isRetry = true) {
        assertSameIdentity(isCurrent)
        try {
          return await pushProfile(did, fields, version)
        } catch (error) {
          if (!isRetry && !mayHaveArrived(error)) throw error
          const stored = await readBack(did)
          assertSameIdentity(isCurrent)
          const { avatarRef = '', version: present = 0 } = stored ?? {}
          const isThere = avatarRef === (fields.avatarRef ?? '') && present >= version
          if (isThere) return { ok: true, version: present }
          if (present > version) throw new Error('其他设备已有更新的头像资料')
          if (isRetry) throw error
        }
        await sleep(RETRY_DELAY_MS)
      }
    },

    /** Never fails: what cannot be read is not there. */
    async fetchMyProfileFromServer(did: string): Promise<MyProfileRecord> {
      const [profile, card] = await Promise.all([ports.getProfile(did), resolveIdentity(did)])
      return {
        // Where the store has a profile without a nickname, the name service may know an old one.
        nickname: profile.exists ? profile.nickname : card?.nickname,
        // A card without a username says that there is none. Without a card, nobody knows.
        username: card?.username ?? profile.username ?? (card ? '' : undefined),
        avatarRef: profile.avatarRef ?? card?.avatarRef,
        version: profile.version,
      }
    },
  }
}
