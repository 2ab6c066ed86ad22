/** How times and sizes are written. */
export { formatBytes } from './format-bytes.ts'
export { type Mute, muteDeadline, muteNotice } from './mute.ts'
export { nameInitial } from './name-initial.ts'
export { createTimeFormatters, formatClockTime, startOfDay } from './time.ts'
