import { randomUUID } from 'node:crypto'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import {
  createAvatarFiles,
  createAvatarLocalCache,
  createAvatarMedia,
} from '@quorl/app-core/domains/message/avatars'
import { createMediaGateway } from '@quorl/app-core/gateways'
import { didKey, orAborted } from '@quorl/app-core/lib'
import type { AvatarFileSystem } from '@quorl/platform-desktop/files'
import { measureAvatar } from '../../desktop/pictures/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { LoginServices } from '../devices/index.ts'

export interface StoredAvatarsPorts {
  readonly fileSystem: AvatarFileSystem
}

export interface StoredAvatarsOptions extends StoredAvatarsPorts {
  readonly fetch: typeof globalThis.fetch
}

export type StoredAvatars = ReturnType<typeof createStoredAvatars>

/** The pictures on this installation, of all its accounts. */
export function createStoredAvatars(
  { fileSystem, fetch }: StoredAvatarsOptions,
  { services, device, preferences }: Pick<LoginServices, 'services' | 'device' | 'preferences'>,
) {
  const { presignMedia } = createMediaGateway({ ...services.json, ...device })
  const files = createAvatarFiles({
    fileSystem,
    measureImage: (uri, kind) => measureAvatar(fileURLToPath(uri), kind),
    presignMedia,
  })
  const own = createAvatarLocalCache({
    fileSystem,
    preferences: {
      getItem: preferences.getString,
      setItem: preferences.setString,
      removeItem: preferences.remove,
    },
    serverTimeNow: services.clock.serverTimeNow,
  })

  async function put(url: string, bytes: Uint8Array, signal: AbortSignal): Promise<void> {
    const answer = await fetch(url, {
      method: 'PUT',
      body: Buffer.from(bytes),
      credentials: 'omit',
      redirect: 'error',
      signal,
    })
    // The store confirms without a word. A hotel's network says "success" and sends its own page.
    const isPage = (await answer.text()).trimStart().startsWith('<')
    if (!answer.ok || isPage) throw new DesktopSessionError('ERR_UPLOAD')
  }

  async function keepOwn(did: string, ref: string, bytes: Uint8Array): Promise<string | null> {
    const uri = `${fileSystem.cacheDirectory}upload-${randomUUID()}`
    const path = fileURLToPath(uri)
    await mkdir(dirname(path), { recursive: true, mode: 0o700 })
    try {
      await writeFile(path, bytes, { mode: 0o600 })
      return await own.saveOwnAvatar(did, ref, uri)
    } finally {
      await rm(path, { force: true })
    }
  }

  return {
    files,
    own,

    /**
     * Gives the reference under which others find the picture. With `ownDid`, it is also kept as that
     * account's own. Nothing is on the disk before that, so that nothing stays there of an upload that
     * ends with the program.
     */
    async upload(bytes: Uint8Array, signal: AbortSignal, ownDid?: string): Promise<string> {
      const media = createAvatarMedia({
        fileSystem: {
          ...fileSystem,
          readAsStringAsync: async () => Buffer.from(bytes).toString('base64'),
        },
        localCache: { ...own, saveOwnAvatar: (did, ref) => keepOwn(did, ref, bytes) },
        presignMedia: (...picture) => orAborted(signal, presignMedia(...picture)),
        uploadFileRaw: (url) => put(url, bytes, signal),
        downloadToFile: async () => undefined, // nobody looks at pictures through this one
      })
      return media.uploadAvatar('picked', ownDid)
    },

    /** Of an account that leaves this installation. */
    async removeAccount(did: string): Promise<void> {
      await files.removeAvatarAccountFiles(didKey(did))
      await own.removeOwnAvatarCache(did)
    },
  }
}
