import { ServiceError } from '../../../gateways/index.ts'
import { isBehindFailure, isStorageFullError, messageOf } from '../../../lib/index.ts'
import { SEAL_BYTES } from '../frames/index.ts'

/** Every check of the free space leaves this much to the rest of the system. */
export const TRANSFER_STORAGE_RESERVE_BYTES = 8 * 1024 * 1024

/** What a step needed when it failed. */
export interface StorageContext {
  readonly stage: string
  readonly requiredBytes: number
  /** Absent where the host cannot tell. */
  readonly availableBytes?: number
}

const MESSAGES = {
  ERR_MEDIA_STORAGE_FULL: 'video storage space is insufficient',
  ERR_VIDEO_TEMP_MISSING: 'video temporary file is missing',
}

export class TransferStorageError extends ServiceError {
  readonly storage: StorageContext

  constructor(code: keyof typeof MESSAGES, storage: StorageContext, cause?: unknown) {
    super(code, MESSAGES[code])
    this.storage = storage
    this.cause = cause
  }
}

const MISSING_FILE = /\bENOENT\b|no such file or directory/i

/** Whether a file that should be there is behind this failure. What a server lacks is not. */
export const isMissingFileError = (error: unknown): boolean =>
  isBehindFailure(error, (value) => typeof value === 'string' && MISSING_FILE.test(value))

/** Says what a failure means for the disk. Any other failure stays what it is. */
export function classifyTransferStorageError(error: unknown, storage: StorageContext): unknown {
  const { code } = Object(error)
  if (code === 'ERR_MEDIA_STORAGE_FULL') return error
  const { availableBytes, requiredBytes } = storage
  const isKnownMissing = code === 'ERR_VIDEO_TEMP_MISSING'
  const isMissing = isKnownMissing || isMissingFileError(error)
  const isShort = availableBytes !== undefined && availableBytes < requiredBytes
  if (isStorageFullError(error) || (isMissing && isShort)) {
    return new TransferStorageError('ERR_MEDIA_STORAGE_FULL', storage, error)
  }
  if (!isMissing || isKnownMissing) return error
  return new TransferStorageError('ERR_VIDEO_TEMP_MISSING', storage, error)
}

/**
 * What the rest of a download needs beside what it has on the disk: while a piece is appended, its
 * sealed form is there, and the next one's.
 */
export function downloadRequiredBytes(
  sizes: readonly number[],
  index: number,
  bytesOnDisk: number,
): number {
  let plain = 0
  let peak = 0
  for (const [at, size] of sizes.entries()) {
    plain += size
    if (at < index) continue
    const next = sizes[at + 1]
    const sealed = size + SEAL_BYTES + (next === undefined ? 0 : next + SEAL_BYTES)
    peak = Math.max(peak, plain + sealed)
  }
  return Math.max(0, peak - bytesOnDisk) + TRANSFER_STORAGE_RESERVE_BYTES
}

const FINAL_CODE =
  /^(ERR_(VIDEO|MEDIA|UNABLE)_.*|ERR_CANCELLED|ABORT_ERR|EACCES|EPERM|EROFS|ENOENT|EIO)$/

const PASSING_CODES = [
  'ERR_NETWORK',
  'ERR_TIMEOUT',
  'ECONNRESET',
  'ETIMEDOUT',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'ECONNABORTED',
  'ECONNREFUSED',
]

const PASSING_MESSAGE = new RegExp(
  [
    'network request failed',
    'network error',
    'failed to fetch',
    'fetch failed',
    '\\bfailed to connect to\\b',
    '\\btimed? ?out\\b',
    'timeout',
    'connection (reset|closed|refused|aborted)',
    'unexpected end of stream',
    'unable to resolve host',
    'socket (closed|timeout)',
    'offline',
  ].join('|'),
  'i',
)

/** Whether the same request may succeed in a moment. */
export function isRetryableTransferNetworkError(error: unknown): boolean {
  if (isStorageFullError(error) || isMissingFileError(error)) return false
  const { code, status } = Object(error)
  if (FINAL_CODE.test(String(code))) return false
  if (typeof status === 'number')
    return status === 408 || status === 429 || (status >= 500 && status < 600)
  return PASSING_CODES.includes(code) || PASSING_MESSAGE.test(messageOf(error))
}
