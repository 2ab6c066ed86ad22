const twoDigits = (value: number): string => String(value).padStart(2, '0')

/** The length of calls, voices and videos: whole minutes, also above an hour, and seconds. */
export function formatVideoTime(seconds: number): string {
  const whole = Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) : 0
  return `${twoDigits(Math.floor(whole / 60))}:${twoDigits(whole % 60)}`
}
