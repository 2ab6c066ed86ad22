/** The user's files: private copies, saving, what the clipboard holds, avatars, kinds of media. */
export {
  type AvatarFileInfo,
  type AvatarFileSystem,
  createDesktopAvatarFileSystem,
} from './avatar-files.ts'
export { clipboardFiles } from './clipboard.ts'
export { type FileErrorCode, FilePlatformError, fileError } from './errors.ts'
export { inspectMedia, type MediaInfo } from './media-info.ts'
export { saveFileBytes } from './save.ts'
export { createFileStore, type FileSnapshot, type FileStore } from './snapshots.ts'
