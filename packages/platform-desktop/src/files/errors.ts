import { CodeError } from '../lib/index.ts'

export type FileErrorCode =
  /** Not a place to write to, or not a range to read. */
  | 'ERR_ARGUMENT'
  /** No regular file, or not the one it was. */
  | 'ERR_FILE_UNAVAILABLE'
  | 'ERR_FILE_TOO_LARGE'
  /** The copy is not, or no longer, the store's. */
  | 'ERR_FILE_GRANT'
  | 'ERR_DISK_FULL'
  /** More at once than one user has. */
  | 'ERR_BUSY'
  /** Neither a picture nor a film that a chat can show. */
  | 'ERR_MEDIA_UNSUPPORTED'
  | 'ERR_PREVIEW_FAILED'
  | 'ERR_RANGE'

export class FilePlatformError extends CodeError {
  override readonly name = 'FilePlatformError'
  declare readonly code: FileErrorCode

  constructor(code: Exclude<FileErrorCode, 'ERR_DISK_FULL'>) {
    super(code)
  }
}

/** What may be told of any failure. */
export function fileError(error: unknown): FileErrorCode {
  if (error instanceof FilePlatformError) return error.code
  const isFull =
    error instanceof Error &&
    'code' in error &&
    (error.code === 'ENOSPC' || error.code === 'EDQUOT')
  return isFull ? 'ERR_DISK_FULL' : 'ERR_FILE_UNAVAILABLE'
}
