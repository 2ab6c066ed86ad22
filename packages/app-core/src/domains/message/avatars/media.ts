import { sha256 } from '@quorl/crypto-app-sdk'
import { b64ToBytes, bytesToHex, didKey, messageOf } from '../../../lib/index.ts'
import type { AvatarFileSystem } from './file-system.ts'
import type { AvatarLocalCache } from './local-cache.ts'
import { avatarKey } from './reference.ts'

export interface AvatarMediaPorts {
  readonly fileSystem: Pick<AvatarFileSystem, 'cacheDirectory'> & {
    readAsStringAsync(uri: string, options: { encoding: 'base64' }): Promise<string>
  }
  readonly localCache: Pick<
    AvatarLocalCache,
    | 'forgetLastOwnAvatar'
    | 'readLastOwnAvatar'
    | 'readOwnAvatar'
    | 'rememberOwnAvatar'
    | 'removeOwnAvatarCache'
    | 'saveOwnAvatar'
  >
  /** The address at which this one picture may be stored or fetched. */
  presignMedia(ref: string, method: 'put' | 'get'): Promise<string>
  uploadFileRaw(url: string, uri: string): Promise<void>
  /** Gives the file's address, or nothing where there is no such picture. */
  downloadToFile(url: string, uri: string): Promise<string | undefined>
}

/** The picture of an account that was last seen to be good. */
interface Fallback {
  readonly key: string
  readonly uri: string
}

const RETRY_DELAYS_MS = [1_000, 3_000, 8_000]

const ownerKey = (owner: string) => `owner:${owner}`

const warning = (what: string) => (error: unknown) =>
  console.warn(`[avatar] ${what}:`, messageOf(error))

export type AvatarMedia = ReturnType<typeof createAvatarMedia>

/** Pictures of people as files: those that were sent from here, and those that are looked at. */
export function createAvatarMedia(ports: AvatarMediaPorts) {
  const { fileSystem, localCache, presignMedia } = ports
  const resolved = new Map<string, string>()
  const inFlight = new Map<string, Promise<string | null>>()
  const fallbacks = new Map<string, Fallback>()
  const loading = new Set<string>()
  /** Raised when an owner's picture is cleared: what is read for them meanwhile has no place. */
  const epochs = new Map<string, number>()
  /** By reference, and by owner. */
  const watchers = new Map<string, Set<() => void>>()

  function notify(key: string): void {
    for (const watcher of [...(watchers.get(key) ?? [])]) watcher()
  }

  function settle(ref: string, uri: string): string {
    resolved.set(ref, uri)
    notify(ref)
    return uri
  }

  function fallBackTo(owner: string, fallback: Fallback | undefined): void {
    if (fallback) fallbacks.set(owner, fallback)
    else fallbacks.delete(owner)
    notify(ownerKey(owner))
  }

  async function find(ref: string, ownDid?: string): Promise<string | null> {
    try {
      const own = ownDid ? await localCache.readOwnAvatar(ownDid, ref) : null
      if (own) return settle(ref, own)
      const target = `${fileSystem.cacheDirectory}avatar-${ref.replace(/[^A-Za-z0-9]/g, '_')}`
      const uri = await ports.downloadToFile(await presignMedia(ref, 'get'), target)
      return uri ? settle(ref, uri) : null
    } catch (error) {
      warning('头像解析失败')(error)
      return null
    }
  }

  /** Never fails. Whoever asks while the picture is on its way waits for the same one. */
  async function resolveAvatarUri(ref: string, ownDid?: string): Promise<string | null> {
    const known = resolved.get(ref) ?? inFlight.get(ref)
    if (known !== undefined) return known
    const finding = find(ref, ownDid).finally(() => inFlight.delete(ref))
    inFlight.set(ref, finding)
    return finding
  }

  return {
    resolveAvatarUri,
    peekAvatarUri: (ref: string): string | undefined => resolved.get(ref),

    /** Gives the reference under which others find the picture. It is not sealed. */
    async uploadAvatar(uri: string, ownDid?: string): Promise<string> {
      const text = await fileSystem.readAsStringAsync(uri, { encoding: 'base64' })
      const ref = avatarKey(bytesToHex(sha256(b64ToBytes(text))))
      await ports.uploadFileRaw(await presignMedia(ref, 'put'), uri)
      const kept =
        ownDid &&
        (await localCache
          .saveOwnAvatar(ownDid, ref, uri)
          .catch(warning('上传成功，但本人头像本地缓存写入失败')))
      settle(ref, kept || uri)
      return ref
    },

    /** Tells when there is another picture to show, for the reference or for its owner. */
    subscribeAvatar(ref: string, owner: string | undefined, watcher: () => void): () => void {
      const keys = owner ? [ref, ownerKey(owner)] : [ref]
      for (const key of keys) watchers.set(key, (watchers.get(key) ?? new Set()).add(watcher))
      return () => {
        for (const key of keys) {
          const others = watchers.get(key)
          others?.delete(watcher)
          if (others?.size === 0) watchers.delete(key)
        }
      }
    },

    /** What to show now. Unless `direct`, an owner's last picture stands in for one to come. */
    readAvatarSnapshot(ref?: string, owner?: string, direct = false): string | null {
      const uri = ref ? resolved.get(ref) : undefined
      return uri ?? (owner && !direct ? fallbacks.get(owner)?.uri : undefined) ?? null
    },

    /** Tries again for an owner's picture, until what is given back is called. */
    scheduleAvatarResolution(ref: string, owner?: string): (() => void) | undefined {
      if (!ref || resolved.has(ref)) return
      let isCancelled = false
      let timer: ReturnType<typeof setTimeout> | undefined

      async function attempt(tries: number): Promise<void> {
        const uri = await resolveAvatarUri(ref, owner)
        const delay = RETRY_DELAYS_MS[tries]
        if (uri !== null || !owner || isCancelled || delay === undefined) return
        timer = setTimeout(() => void attempt(tries + 1), delay)
      }

      void attempt(0)
      return () => {
        isCancelled = true
        clearTimeout(timer)
      }
    },

    /** Keeps what an account's picture looked like, for a start without a network. */
    persistDisplayedAvatar(owner: string, ref: string): (() => void) | undefined {
      const source = resolved.get(ref)
      if (!owner || !source) return
      let isCancelled = false

      async function persist(from: string): Promise<void> {
        const uri = await localCache.saveOwnAvatar(owner, ref, from)
        if (!uri || isCancelled) return
        await localCache.rememberOwnAvatar(owner, ref)
        if (!isCancelled) fallBackTo(owner, { key: ref, uri })
      }

      persist(source).catch(warning('本人头像持久化失败'))
      return () => {
        isCancelled = true
      }
    },

    async loadOwnFallback(owner: string): Promise<void> {
      if (fallbacks.has(owner) || loading.has(owner)) return
      loading.add(owner)
      const epoch = epochs.get(owner)
      try {
        const last = await localCache.readLastOwnAvatar(owner)
        if (last && !fallbacks.has(owner) && epochs.get(owner) === epoch) fallBackTo(owner, last)
      } catch (error) {
        warning('读取本人头像本地缓存失败')(error)
      } finally {
        loading.delete(owner)
      }
    },

    /** With `removeFiles`, nothing of the account's pictures stays on this installation. */
    async clearOwnAvatarDisplay(did: string, removeFiles = false): Promise<void> {
      const owner = didKey(did)
      epochs.set(owner, (epochs.get(owner) ?? 0) + 1)
      fallBackTo(owner, undefined)
      if (!removeFiles) return localCache.forgetLastOwnAvatar(owner)
      await localCache.removeOwnAvatarCache(owner)
      for (const [ref, uri] of resolved) {
        if (!uri.includes(`/own-avatar/${owner}/`)) continue
        resolved.delete(ref)
        notify(ref)
      }
    },
  }
}
