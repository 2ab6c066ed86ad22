/** The pictures of people and groups: their files here, and which of them is shown for whom. */
export {
  type AvatarDisplayCache,
  type AvatarDisplayRow,
  type AvatarRepository,
  type AvatarTarget,
  avatarTargetKey,
  createAvatarDisplayCache,
} from './display-cache.ts'
export type { AvatarFileSystem } from './file-system.ts'
export { type AvatarFiles, type AvatarFilesPorts, createAvatarFiles } from './files.ts'
export { type AvatarLocalCache, createAvatarLocalCache } from './local-cache.ts'
export { type AvatarMedia, type AvatarMediaPorts, createAvatarMedia } from './media.ts'
export { avatarHash, avatarKey } from './reference.ts'
