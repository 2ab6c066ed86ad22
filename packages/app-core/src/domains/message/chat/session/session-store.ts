import type { InitMessage, RatchetSession } from '@quorl/crypto-app-sdk'
import { bytesToHex, messageOf } from '../../../../lib/index.ts'
import type { MessageDeps } from '../dependencies.ts'
import { createReceiveProgress } from './receive-progress.ts'
import { localSessionTag, progressNamespaces, secretNamespaces } from './storage-keys.ts'
import {
  type ArchivedSession,
  deserializeArchive,
  deserializeInit,
  deserializeSession,
  type SessionArchive,
  serializeArchive,
  serializeInit,
  serializeSession,
} from './stored-session.ts'
import { createStrangerKeys } from './stranger-keys.ts'
import { SessionStoreUnavailable } from './unavailable.ts'

const ARCHIVE_MAX = 4
const ARCHIVE_TTL_MS = 14 * 24 * 60 * 60 * 1000

/** The entries that an archive may keep. */
export const pruneArchive = (
  entries: readonly ArchivedSession[],
  now: number,
): readonly ArchivedSession[] =>
  entries.filter(({ at }) => now - at < ARCHIVE_TTL_MS).slice(0, ARCHIVE_MAX)

export type SessionState =
  | { readonly state: 'have'; readonly session: RatchetSession }
  | { readonly state: 'none' | 'unavailable'; readonly session: null }

export type SessionStore = ReturnType<typeof createSessionStore>

/**
 * What one device of ours, named by its identity key, shares with each device of its peers. Peers
 * and devices are given in hex. It keeps nothing in memory, so it costs nothing to make one, and
 * work that an account switch has overtaken still writes under its own device. Whoever reads and
 * writes back holds the session lock meanwhile.
 */
export function createSessionStore(
  { chatKv, chatSecure }: Pick<MessageDeps, 'chatKv' | 'chatSecure'>,
  ikPub: string,
) {
  const tag = localSessionTag(ikPub)
  const kv = chatKv()
  const secure = chatSecure()

  const keyFor = (namespace: string, peer: string, device: string): string =>
    `${namespace}${tag}.${peer}.${device}`.toLowerCase()

  async function held<T>(access: Promise<T>): Promise<T> {
    try {
      return await access
    } catch (error) {
      throw new SessionStoreUnavailable(error)
    }
  }

  /** A text that was read and makes no sense counts as none: it will make none tomorrow either. */
  async function readSecret<T>(key: string, parse: (text: string) => T): Promise<T | null> {
    const text = await held(secure.get(key))
    if (!text) return null
    try {
      return parse(text)
    } catch (error) {
      console.warn('[session] 会话条目读不出(按「没有会话」处理,将重建):', messageOf(error))
      return null
    }
  }

  const loadSession = (peer: string, device: string): Promise<RatchetSession | null> =>
    readSecret(keyFor(secretNamespaces.session, peer, device), deserializeSession)

  async function loadArchive(peer: string, device: string): Promise<SessionArchive> {
    const key = keyFor(secretNamespaces.archive, peer, device)
    return (await readSecret(key, deserializeArchive)) ?? { entries: [] }
  }

  async function saveArchive(peer: string, device: string, archive: SessionArchive): Promise<void> {
    const key = keyFor(secretNamespaces.archive, peer, device)
    const isEmpty = archive.entries.length === 0 && !archive.currentId
    await held(isEmpty ? secure.remove(key) : secure.set(key, serializeArchive(archive)))
  }

  const saveSession = (peer: string, device: string, session: RatchetSession): Promise<void> =>
    held(secure.set(keyFor(secretNamespaces.session, peer, device), serializeSession(session)))

  async function clearPendingInit(peer: string, device: string): Promise<void> {
    // One that stays belongs to no session any more, and reads as none.
    await secure.remove(keyFor(secretNamespaces.init, peer, device)).catch(() => {})
  }

  /** Raised whenever the session in use is thrown away. */
  async function loadSessionGen(peer: string, device: string): Promise<number> {
    const gen = await kv.get(keyFor(progressNamespaces.generation, peer, device))
    return typeof gen === 'number' && gen >= 0 ? gen : 0
  }

  async function bumpSessionGen(peer: string, device: string): Promise<number> {
    const gen = (await loadSessionGen(peer, device)) + 1
    await kv.set(keyFor(progressNamespaces.generation, peer, device), gen)
    return gen
  }

  async function clearSession(peer: string, device: string): Promise<void> {
    const removed = held(secure.remove(keyFor(secretNamespaces.session, peer, device)))
    await Promise.all([removed, clearPendingInit(peer, device)])
    await bumpSessionGen(peer, device)
  }

  return {
    ...createReceiveProgress(kv, keyFor),
    ...createStrangerKeys({
      kv,
      name: keyFor(progressNamespaces.strangers, 'all', 'devices'),
      loadSession,
      saveSession,
      loadArchive,
      saveArchive,
    }),
    tag,
    loadSession,

    async readSession(peer: string, device: string): Promise<SessionState> {
      try {
        const session = await loadSession(peer, device)
        return session ? { state: 'have', session } : { state: 'none', session }
      } catch (error) {
        if (error instanceof SessionStoreUnavailable) return { state: 'unavailable', session: null }
        throw error
      }
    },

    saveSession,
    clearSession,
    loadArchive,
    saveArchive,

    /** Moves the session in use into the archive: it no longer opens what comes. */
    async retireSession(peer: string, device: string, now: number): Promise<void> {
      const s = await loadSession(peer, device)
      if (s) {
        const { currentId: id, entries } = await loadArchive(peer, device)
        const retired = { id, gen: await loadSessionGen(peer, device), at: now, s }
        await saveArchive(peer, device, { entries: pruneArchive([retired, ...entries], now) })
      }
      await clearSession(peer, device)
    },

    loadSessionGen,
    bumpSessionGen,

    /** Goes before the session that it belongs to: alone, it counts as none. */
    savePendingInit: (
      peer: string,
      device: string,
      init: InitMessage,
      session: RatchetSession,
    ): Promise<void> =>
      held(secure.set(keyFor(secretNamespaces.init, peer, device), serializeInit(init, session))),

    /** Null too once the peer has answered, or another session has taken the place of `current`. */
    async loadPendingInit(
      peer: string,
      device: string,
      current: RatchetSession | null,
    ): Promise<InitMessage | null> {
      const key = keyFor(secretNamespaces.init, peer, device)
      const pending = await readSecret(key, deserializeInit)
      if (!pending) return null
      const { sessionDh, ...init } = pending
      const isSettled = sessionDh && sessionDh !== (current && bytesToHex(current.dhs.publicKey))
      return isSettled ? null : init
    },
    clearPendingInit,
  }
}
