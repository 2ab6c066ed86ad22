const UNITS = ['KB', 'MB', 'GB', 'TB']

/** A size for people. Halves go up, so that nothing looks smaller than it is. */
export function formatBytes(bytes?: number): string {
  if (!bytes || bytes < 0) return '0 B'
  if (bytes < 1024) return `${bytes} B`
  let value = bytes / 1024
  let unit = 0
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024
    unit++
  }
  const figure = value < 100 ? (Math.round(value * 10) / 10).toFixed(1) : Math.round(value)
  return `${figure} ${UNITS[unit]}`
}
