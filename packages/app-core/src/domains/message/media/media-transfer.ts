import {
  type DownloadOptions,
  type DownloadPorts,
  downloadMediaChunks,
} from './chunked-download.ts'
import { type UploadPorts, uploadMediaChunks } from './chunked-upload.ts'
import type { UploadOptions } from './sender-ports.ts'

export type MediaTransfer = ReturnType<typeof createMediaTransfer>

/** Files of any length. Whatever happens, no part of one stays behind. Each begins at once. */
export const createMediaTransfer = (ports: UploadPorts & DownloadPorts) => ({
  uploadMediaChunks: (uri: string, options: UploadOptions) =>
    uploadMediaChunks(ports, uri, options),
  downloadMediaChunks: <T>(owner: string, options: DownloadOptions<T>): Promise<T> =>
    downloadMediaChunks(ports, owner, options),
})
