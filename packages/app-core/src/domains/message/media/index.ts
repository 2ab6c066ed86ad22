/** Pictures, films and files on their way between this device, the store and its cache. */
export { fileCacheKey, imageCacheKey, type MediaValue, mediaCacheKey } from './cache-keys.ts'
export {
  createPendingSources,
  type PendingSourcePorts,
  type PendingSources,
} from './pending-sources.ts'
export { createMediaSendTasks, type FileSendTask, type MediaSendTasks } from './send-tasks.ts'
export type { MediaSenderPorts, OnProgress, UploadOptions } from './sender-ports.ts'
export {
  checkMediaSize,
  createMediaSizeInspector,
  type LocalFileFacts,
  type MediaSizeCheck,
  type MediaSizeInspector,
  type RejectedMedia,
} from './size-checks.ts'
export { TransferStorageError } from './storage-errors.ts'
