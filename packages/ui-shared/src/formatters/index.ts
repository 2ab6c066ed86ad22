/** How times, sizes and names are written. */
export { formatFileNameForDisplay, splitFileNameDisplay } from './file-name.ts'
export { formatBytes } from './format-bytes.ts'
export { mediaPreviewSize } from './media-preview-size.ts'
export { type Mute, muteDeadline, muteNotice } from './mute.ts'
export { nameInitial } from './name-initial.ts'
export { createTimeFormatters, formatClockTime, startOfDay } from './time.ts'
