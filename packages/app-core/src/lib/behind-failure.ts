/**
 * Whether that holds for a failure, or for anything that it names as its cause. What a server
 * answered tells nothing about this device.
 */
export function isBehindFailure(error: unknown, holds: (value: unknown) => boolean): boolean {
  const seen = new Set<object>()
  const open: unknown[] = [error]
  while (open.length > 0) {
    const value = open.pop()
    if (holds(value)) return true
    if (typeof value !== 'object' || value === null || seen.has(value)) continue
    seen.add(value)
    const { code, status, message, cause, nativeError, underlyingError } = Object(value)
    if (typeof status === 'number' && status >= 400) continue
    open.push(code, message, cause, nativeError, underlyingError)
  }
  return false
}
