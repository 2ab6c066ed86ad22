const DISK_FULL = /\b(ENOSPC|No space left on device)\b/i

type Failure = Readonly<Record<string, unknown>>

/** Whether a full disk is behind this failure. What a server answered about its own disk is not. */
export function isStorageFullError(error: unknown): boolean {
  const seen = new Set<object>()
  const open: unknown[] = [error]
  while (open.length > 0) {
    const value = open.pop()
    if (typeof value === 'string' && DISK_FULL.test(value)) return true
    if (typeof value !== 'object' || value === null || seen.has(value)) continue
    seen.add(value)
    const { code, status, message, cause, nativeError, underlyingError } = value as Failure
    if (code === 'ERR_MEDIA_STORAGE_FULL') return true
    if (typeof status === 'number' && status >= 400) continue
    open.push(code, message, cause, nativeError, underlyingError)
  }
  return false
}
