import { isBehindFailure } from './behind-failure.ts'

const DISK_FULL = /\b(ENOSPC|No space left on device)\b/i

/** Whether a full disk is behind this failure. What a server answered about its own disk is not. */
export const isStorageFullError = (error: unknown): boolean =>
  isBehindFailure(error, (value) =>
    typeof value === 'string'
      ? DISK_FULL.test(value)
      : Object(value).code === 'ERR_MEDIA_STORAGE_FULL',
  )
