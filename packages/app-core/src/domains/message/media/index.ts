/** Pictures, films and files on their way between this device, the store and its cache. */
export {
  fileCacheKey,
  fileValue,
  imageCacheKey,
  type MediaValue,
  mediaCacheKey,
} from './cache-keys.ts'
export { createStop, waitTransferRetry } from './cancellation.ts'
export { createFileTransfer } from './file-transfer.ts'
export { createImageTransfer } from './image-transfer.ts'
export { createMediaTransfer, type MediaTransfer } from './media-transfer.ts'
export {
  createPendingSources,
  type PendingSourcePorts,
  type PendingSources,
} from './pending-sources.ts'
export type { OnProgress } from './progress.ts'
export { createMediaSendTasks, type FileSendTask } from './send-tasks.ts'
export { createMediaSender, type MediaSender } from './sender.ts'
export type { MediaSenderPorts, UploadOptions } from './sender-ports.ts'
export {
  checkMediaSize,
  createMediaSizeInspector,
  type LocalFileFacts,
  type MediaSizeCheck,
  type MediaSizeInspector,
  type RejectedMedia,
} from './size-checks.ts'
export { TransferStorageError } from './storage-errors.ts'
export { sealForFrame } from './transfer-chunks.ts'
export {
  createTransferIo,
  type NativeTransfer,
  type RequestWatch,
  type TransferFile,
  type TransferInput,
  type TransferIo,
  type TransferOutput,
  type TransferWorkspace,
} from './transfer-io.ts'
