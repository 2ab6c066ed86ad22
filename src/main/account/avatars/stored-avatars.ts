import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import {
  type AvatarLocalCache,
  createAvatarFiles,
  createAvatarLocalCache,
} from '@quorl/app-core/domains/message/avatars'
import { createMediaGateway } from '@quorl/app-core/gateways'
import type { AvatarFileSystem } from '@quorl/platform-desktop/files'
import { type DecoderPage, measureAvatar } from '../../desktop/pictures/index.ts'
import type { LoginServices } from '../devices/index.ts'

export interface StoredAvatarsPorts {
  readonly fileSystem: AvatarFileSystem
  /** The window's, for pictures that only a page can open. */
  page(): DecoderPage | undefined
}

export type StoredAvatars = ReturnType<typeof createStoredAvatars>

/** The pictures on this installation, of all its accounts. */
export function createStoredAvatars(
  { fileSystem, page }: StoredAvatarsPorts,
  { services, device, preferences }: Pick<LoginServices, 'services' | 'device' | 'preferences'>,
) {
  const { presignMedia } = createMediaGateway({ ...services.json, ...device })
  const own: AvatarLocalCache = createAvatarLocalCache({
    fileSystem,
    preferences: {
      getItem: preferences.getString,
      setItem: preferences.setString,
      removeItem: preferences.remove,
    },
    serverTimeNow: services.clock.serverTimeNow,
  })

  return {
    own,
    files: createAvatarFiles({
      fileSystem,
      measureImage: async (uri) => measureAvatar(await readFile(fileURLToPath(uri)), page()),
      presignMedia,
    }),
  }
}
