/*
 * Reduces whatever is thrown in an open conversation to one `ErrorCode`, with `PUBLIC` as the test
 * for codes that may be passed on.
 */
import type { ErrorCode } from '../../../../bridge/index.ts'
import { publicCode } from '../../../ipc/index.ts'

/** All that the page hears of a failure in an open conversation. */
const PUBLIC: readonly ErrorCode[] = [
  'ERR_ARGUMENT',
  'ERR_BUSY',
  'ERR_CAPABILITY_UNAVAILABLE',
  'ERR_CONFIRMATION_REQUIRED',
  'ERR_CURSOR_INVALID',
  'ERR_DESKTOP_STOPPED',
  'ERR_DISK_FULL',
  'ERR_DOWNLOAD_FAILED',
  'ERR_EMPTY_SELECTION',
  'ERR_EMPTY_TEXT',
  'ERR_FILE_GRANT',
  'ERR_FILE_TOO_LARGE',
  'ERR_FILE_UNAVAILABLE',
  'ERR_FORBIDDEN',
  'ERR_GROUP_MUTED',
  'ERR_IMAGE_TOO_LARGE',
  'ERR_INVALID_STATE',
  'ERR_MEDIA_UNSUPPORTED',
  'ERR_MESSAGES_LOAD',
  'ERR_MESSAGE_NOT_FOUND',
  'ERR_MESSAGE_TOO_LONG',
  'ERR_OFFLINE',
  'ERR_PREVIEW_FAILED',
  'ERR_REQUEST_CONFLICT',
  'ERR_SEND_FAILED',
  'ERR_STALE_SESSION',
  'ERR_UNAUTHENTICATED',
]

/**
 * `ERR_SEND_FAILED` goes along as the code to fall back on. It stands in `PUBLIC` too, so the page
 * has to know it anyway.
 */
export const codeOf = (error: unknown): ErrorCode =>
  publicCode(error, (code) => PUBLIC.includes(code), 'ERR_SEND_FAILED')
