import type { NameOutcome } from '../../../gateways/index.ts'
import {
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
import { assertSameIdentity, failureOf, type PublicFields } from './profile-service.ts'

export interface MyProfilePorts {
  readonly AsyncStorage: {
    getItem(key: string): Promise<string | null>
    setItem(key: string, text: string): Promise<void>
    removeItem(key: string): Promise<void>
  }
  /** Finds nothing where it fails, unlike `getProfileStrict`. */
  fetchMyProfileFromServer(did: string): Promise<MyProfileRecord>
  getProfileStrict(did: string): Promise<MyProfileRecord>
  pushProfile(did: string, fields: PublicFields, version: number): Promise<{ version: number }>
  /** Completes once the store is known to have the avatar. */
  pushAvatarProfileWithRetry(
    did: string,
    fields: PublicFields,
    version: number,
    isCurrent: () => boolean,
  ): Promise<{ version: number }>
  setUsernameOnNs(
    did: string,
    previous?: string,
    next?: string,
    commit?: () => void,
  ): Promise<NameOutcome>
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
  /** Whether what is stored here can be read, once that has been tried. */
  readonly loaded: Promise<boolean>
  /** How many nicknames are on their way to the store. */
  unsent: number
}

const nobody = (): Owner => ({ did: '', loaded: Promise.resolve(true), unsent: 0 })

export type MyProfile = ReturnType<typeof createMyProfile>

/** The profile of the signed-in account: shown from here, and pushed to where others see it. */
export function createMyProfile(ports: MyProfilePorts) {
  const { AsyncStorage, serverTimeNow } = ports
  const inTurn = createKeyedQueue()
  const listeners = createListeners<[]>(warning('listener failed'))
  let owner = nobody()
  let record: MyProfileRecord = {}

  function show(next: MyProfileRecord): void {
    record = next
    listeners.emit()
  }

  /** Answers whether it is on the disk. */
  async function save(): Promise<boolean> {
    if (!owner.did) return false
    try {
      await AsyncStorage.setItem(keyFor(owner.did), JSON.stringify(record))
      return true
    } catch (error) {
      warning('本地资料保存失败')(error)
      return false
    }
  }

  function change(next: MyProfileRecord): Promise<boolean> {
    show(next)
    return save()
  }

  /** Higher than what this device has seen, so that the store takes it. */
  const nextVersion = () => Math.max(serverTimeNow(), (record.version ?? 0) + 1)

  async function readLocal(did: string, before: MyProfileRecord): Promise<boolean> {
    try {
      const stored = storedProfile(await AsyncStorage.getItem(keyFor(did)))
      if (stored && record === before) show(stored) // else somebody was faster
      return true
    } catch (error) {
      warning('读取本地资料失败')(error)
      return false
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

  /** Takes over what other devices have changed, but for a nickname that this one is changing. */
  function merge(from: Owner, server: MyProfileRecord): void {
    const merged = mergeProfileByVersion(record, server)
    const next = from.unsent > 0 ? { ...merged, nickname: record.nickname } : merged
    const { avatarRef } = next
    if (isSameProfile(next, record)) return
    if (avatarRef !== record.avatarRef && !isPhoto(avatarRef)) void clearDisplay(from.did, false)
    void change(next)
  }

  /** Answers the nickname that others see. Fails where `fetchMyProfileFromServer` finds nothing. */
  async function mergeStored(from: Owner): Promise<string | undefined> {
    const { nickname, avatarRef, version } = await ports.getProfileStrict(from.did)
    if (owner === from) merge(from, { nickname, avatarRef, version })
    return nickname
  }

  /** A write replaces the whole profile: what other devices have changed of it must not go. */
  async function beforeWrite(from: Owner): Promise<void> {
    if (owner !== from) return
    try {
      await mergeStored(from)
    } catch (error) {
      if (record.version === undefined) throw error // nothing of it was ever seen here
    }
  }

  /** Sends what is shown by then, so that of several quick changes the last one stays. */
  async function pushNickname(from: Owner): Promise<void> {
    if (owner !== from) return
    const { nickname, avatarRef } = record
    const { version } = await ports.pushProfile(from.did, { nickname, avatarRef }, nextVersion())
    if (owner !== from || version <= (record.version ?? 0)) return
    record = { ...record, version }
    void save()
  }

  /** For one that was set without a network. If a newer one is set, that is on its way already. */
  async function resendNickname(from: Owner): Promise<void> {
    if (owner !== from) return
    const published = await mergeStored(from)
    if (record.nickname !== published && from.unsent === 0) await pushNickname(from)
  }

  async function sendInTurn(from: Owner, send: () => Promise<void>): Promise<void> {
    try {
      await inTurn(from.did, send)
    } catch (error) {
      console.warn('[my-profile] 资料回写失败:', failureOf(error))
    }
  }

  async function pushAvatar(from: Owner, avatarRef: string, commit: () => void): Promise<void> {
    const isCurrent = () => owner === from
    await beforeWrite(from)
    assertSameIdentity(isCurrent)
    commit()
    const { version } = await ports.pushAvatarProfileWithRetry(
      from.did,
      { nickname: record.nickname, avatarRef },
      nextVersion(),
      isCurrent,
    )
    assertSameIdentity(isCurrent)
    if ((record.version ?? 0) > version) throw new Error('已有更新的本人资料')
    if (!isPhoto(avatarRef)) void clearDisplay(from.did, false)
    void change({ ...record, avatarRef: avatarRef || undefined, version })
    if (isPhoto(avatarRef)) void rememberPhoto(from, avatarRef)
  }

  return {
    subscribe: listeners.add,
    profileSnapshot: () => record,

    /** An empty text unloads the account. Answers whether what is stored here could be read. */
    loadMyProfileForDid(didBody: string): Promise<boolean> {
      const empty = {}
      const { promise: loaded, resolve } = Promise.withResolvers<boolean>()
      owner = { did: didBody, loaded, unsent: 0 }
      show(empty)
      resolve(didBody ? readLocal(didBody, empty) : true)
      return loaded
    },

    /** Shows at once, and throws when it is too long. Answers whether it will be there after a restart. */
    setMyNickname(text: string): Promise<boolean> {
      const nickname = text.trim() || undefined
      if (nickname && identityFieldLength(nickname) > NICKNAME_MAX_UNITS) {
        throw new Error(`昵称超过 ${NICKNAME_MAX_UNITS} 个输入单位`)
      }
      const from = owner
      const saved = change({ ...record, nickname })
      if (!from.did) return saved
      from.unsent++
      void sendInTurn(from, async () => {
        try {
          if (!(await saved)) return
          await beforeWrite(from)
          await pushNickname(from)
        } finally {
          from.unsent--
        }
      })
      return saved
    },

    /**
     * Shows once the store has it. An empty reference removes the avatar. `commit` comes before the
     * store is asked to write, and may still refuse.
     */
    async setMyAvatarRef(ref = '', commit = () => {}): Promise<void> {
      const from = owner
      if (!from.did) throw new Error('头像保存时未登录')
      await from.loaded
      await inTurn(from.did, () => pushAvatar(from, ref, commit))
    },

    /** Shows once the name service has given it out. `commit` is as for the avatar. */
    async setMyUsername(text: string, commit?: () => void): Promise<NameOutcome> {
      const username = text.trim() || undefined
      const from = owner
      if (username === record.username) return { ok: true }
      if (from.did) {
        const outcome = await ports.setUsernameOnNs(from.did, record.username, username, commit)
        if (!outcome.ok || owner !== from) return outcome
      }
      void change({ ...record, username })
      return { ok: true }
    },

    /** Takes over what other devices of the account have changed. */
    async hydrateMyProfileFromServer(did: string): Promise<void> {
      const from = owner
      // What is stored here may hold a nickname that was never sent: unread, it is not replaced.
      if (didKey(from.did) !== didKey(did) || !(await from.loaded)) return
      const { username } = record
      const server = await ports.fetchMyProfileFromServer(did).catch(() => null)
      if (!server || owner !== from) return
      // One that was changed or released meanwhile is newer than the answer.
      merge(from, record.username === username ? server : { ...server, username: undefined })
      if (record.nickname !== server.nickname) void sendInTurn(from, () => resendNickname(from))
    },

    async profileOf(didBody: string): Promise<MyProfileRecord> {
      const text = await AsyncStorage.getItem(keyFor(didBody)).catch(() => null)
      return storedProfile(text) ?? {}
    },

    /** Leaves nothing of the profile behind on this installation. */
    async clearMyProfileForDid(didBody: string): Promise<void> {
      if (didBody && didBody === owner.did) {
        owner = nobody() // first: nothing may be saved again
        show({})
      }
      await AsyncStorage.removeItem(keyFor(didBody)).catch(() => {})
      await clearDisplay(didBody, true)
    },
  }
}
