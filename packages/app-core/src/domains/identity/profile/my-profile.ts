import type { NameOutcome } from '../../../gateways/index.ts'
import {
  asRecord,
  createKeyedQueue,
  createListeners,
  didKey,
  identityFieldLength,
  messageOf,
} from '../../../lib/index.ts'
import {
  isPhoto,
  isSameProfile,
  type MyProfileRecord,
  mergeProfileByVersion,
  storedProfile,
} from './profile-record.ts'

type PublicFields = Pick<MyProfileRecord, 'nickname' | 'avatarRef'>

export interface MyProfilePorts {
  readonly AsyncStorage: {
    getItem(key: string): Promise<string | null>
    setItem(key: string, text: string): Promise<void>
    removeItem(key: string): Promise<void>
  }
  fetchMyProfileFromServer(did: string): Promise<MyProfileRecord>
  pushProfile(did: string, fields: PublicFields, version: number): Promise<{ version: number }>
  /** Completes once the store is known to have the avatar. */
  pushAvatarProfileWithRetry(
    did: string,
    fields: PublicFields,
    version: number,
    isCurrent: () => boolean,
  ): Promise<{ version: number }>
  setUsernameOnNs(did: string, previous?: string, next?: string): Promise<NameOutcome>
  loadAvatar(): Promise<{ clearOwnAvatarDisplay(did: string, removeFiles: boolean): Promise<void> }>
  loadAvatarCache(): Promise<{ rememberOwnAvatar(did: string, ref: string): Promise<void> }>
  serverTimeNow(): number
}

const NICKNAME_MAX_UNITS = 20

const keyFor = (did: string) => `my-profile.${did}`

const warning = (what: string) => (error: unknown) =>
  console.warn(`[my-profile] ${what}:`, messageOf(error))

/** One for each load: work that outlives it finds another in its place. */
interface Owner {
  /** Empty for nobody. */
  readonly did: string
  /** Completes when what is stored here has been read, or cannot be. */
  readonly loaded: Promise<void>
}

const NOBODY: Owner = { did: '', loaded: Promise.resolve() }

export type MyProfile = ReturnType<typeof createMyProfile>

/** The profile of the signed-in account: shown from here, and pushed to where others see it. */
export function createMyProfile(ports: MyProfilePorts) {
  const { AsyncStorage, serverTimeNow } = ports
  const inTurn = createKeyedQueue()
  const listeners = createListeners<[]>(warning('listener failed'))
  let owner = NOBODY
  let record: MyProfileRecord = {}

  function show(next: MyProfileRecord): void {
    record = next
    listeners.emit()
  }

  function save(): void {
    if (!owner.did) return
    AsyncStorage.setItem(keyFor(owner.did), JSON.stringify(record)).catch(
      warning('本地资料保存失败'),
    )
  }

  function change(next: MyProfileRecord): void {
    show(next)
    save()
  }

  /** Higher than what this device has seen, so that the store takes it. */
  const nextVersion = () => Math.max(serverTimeNow(), (record.version ?? 0) + 1)

  async function readLocal(did: string, before: MyProfileRecord): Promise<void> {
    try {
      const stored = storedProfile(await AsyncStorage.getItem(keyFor(did)))
      if (stored && record === before) show(stored) // else somebody was faster
    } catch (error) {
      warning('读取本地资料失败')(error)
    }
  }

  async function clearDisplay(did: string, removeFiles: boolean): Promise<void> {
    try {
      const { clearOwnAvatarDisplay } = await ports.loadAvatar()
      await clearOwnAvatarDisplay(did, removeFiles)
    } catch (error) {
      warning('清理头像展示缓存失败')(error)
    }
  }

  async function rememberPhoto(from: Owner, ref: string): Promise<void> {
    try {
      const { rememberOwnAvatar } = await ports.loadAvatarCache()
      if (owner === from && record.avatarRef === ref) await rememberOwnAvatar(from.did, ref)
    } catch (error) {
      warning('本人头像缓存指针保存失败')(error)
    }
  }

  /** Sends what is shown by then, so that of several quick changes the last one stays. */
  async function pushNickname(from: Owner): Promise<void> {
    if (owner !== from) return
    const { nickname, avatarRef } = record
    const { version } = await ports.pushProfile(from.did, { nickname, avatarRef }, nextVersion())
    if (owner !== from || version <= (record.version ?? 0)) return
    record = { ...record, version }
    save()
  }

  async function pushAvatar(from: Owner, avatarRef: string): Promise<void> {
    const isCurrent = () => owner === from
    const assertCurrent = () => {
      if (!isCurrent()) throw new Error('头像保存时身份已切换')
    }
    assertCurrent()
    const { version } = await ports.pushAvatarProfileWithRetry(
      from.did,
      { nickname: record.nickname, avatarRef },
      nextVersion(),
      isCurrent,
    )
    assertCurrent()
    if ((record.version ?? 0) > version) throw new Error('已有更新的本人资料')
    if (!isPhoto(avatarRef)) void clearDisplay(from.did, false)
    change({ ...record, avatarRef: avatarRef || undefined, version })
    if (isPhoto(avatarRef)) void rememberPhoto(from, avatarRef)
  }

  return {
    subscribe: listeners.add,
    profileSnapshot: () => record,

    /** An empty text unloads the account. */
    loadMyProfileForDid(didBody: string): void {
      const empty = {}
      const { promise: loaded, resolve } = Promise.withResolvers<void>()
      owner = { did: didBody, loaded }
      show(empty)
      resolve(didBody ? readLocal(didBody, empty) : undefined)
    },

    /** Shows at once. Fails when the nickname is too long. */
    setMyNickname(text: string): void {
      const nickname = text.trim() || undefined
      if (nickname && identityFieldLength(nickname) > NICKNAME_MAX_UNITS) {
        throw new Error(`昵称超过 ${NICKNAME_MAX_UNITS} 个输入单位`)
      }
      change({ ...record, nickname })
      const from = owner
      if (!from.did) return
      inTurn(from.did, () => pushNickname(from)).catch((error) => {
        const { code, status } = asRecord(error)
        console.warn('[my-profile] 资料回写失败:', { code, status, message: messageOf(error) })
      })
    },

    /** Shows once the store has it. An empty reference removes the avatar. */
    async setMyAvatarRef(ref = ''): Promise<void> {
      const from = owner
      if (!from.did) throw new Error('头像保存时未登录')
      await from.loaded
      await inTurn(from.did, () => pushAvatar(from, ref))
    },

    /** Shows once the name service has given it out. */
    async setMyUsername(text: string): Promise<NameOutcome> {
      const username = text.trim() || undefined
      const from = owner
      if (username === record.username) return { ok: true }
      if (from.did) {
        const outcome = await ports.setUsernameOnNs(from.did, record.username, username)
        if (!outcome.ok || owner !== from) return outcome
      }
      change({ ...record, username })
      return { ok: true }
    },

    /** Takes over what other devices of the account have changed. */
    async hydrateMyProfileFromServer(did: string): Promise<void> {
      const server = await ports.fetchMyProfileFromServer(did).catch(() => null)
      const from = owner
      await from.loaded
      if (!server || owner !== from || didKey(from.did) !== didKey(did)) return
      const merged = mergeProfileByVersion(record, server)
      if (isSameProfile(merged, record)) return
      const { avatarRef } = merged
      if (avatarRef !== record.avatarRef && !isPhoto(avatarRef)) void clearDisplay(from.did, false)
      change(merged)
    },

    async profileOf(didBody: string): Promise<MyProfileRecord> {
      const text = await AsyncStorage.getItem(keyFor(didBody)).catch(() => null)
      return storedProfile(text) ?? {}
    },

    /** Leaves nothing of the profile behind on this installation. */
    async clearMyProfileForDid(didBody: string): Promise<void> {
      if (didBody && didBody === owner.did) {
        owner = NOBODY // first: nothing may be saved again
        show({})
      }
      await AsyncStorage.removeItem(keyFor(didBody)).catch(() => {})
      await clearDisplay(didBody, true)
    },
  }
}
