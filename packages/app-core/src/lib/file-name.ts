import { utf8 } from './bytes.ts'
import { splitGraphemes } from './graphemes.ts'

const EXPORT_NAME_MAX_BYTES = 255

/** Control characters, halves of surrogate pairs, and what a file system reads as its own. */
const UNSAFE = /[^ -~\u0080-\ud7ff\ue000-\u{10ffff}]|[/\\<>:"|?*]/gu

/** Windows opens a device under these names, whatever the extension. */
const DEVICE = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[1-9¹²³]) *(\.|$)/i

const clean = (name: string): string => name.replace(UNSAFE, '_').trim()
const namesFolder = (name: string): boolean => ['', '.', '..'].includes(name)
const byteLength = (text: string): number => utf8(text).length

/** A name that every system takes for a file; one above 0 as `sequence` tells copies apart. */
export function fileSaveName(name: string, fallback: string, sequence = 0): string {
  if (!Number.isSafeInteger(sequence) || sequence < 0) throw new Error('ERR_FILE_NAME_SEQUENCE')
  const safe = [clean(name), clean(fallback)].find((text) => !namesFolder(text)) ?? 'file'

  const dot = safe.lastIndexOf('.')
  const split = dot > 0 && dot < safe.length - 1 ? dot : safe.length
  const suffix = (sequence > 0 ? ` (${sequence})` : '') + safe.slice(split)
  const stem = (DEVICE.test(safe.slice(0, split) + suffix) ? '_' : '') + safe.slice(0, split)

  // Windows drops a dot at the end.
  if (byteLength(stem + suffix) <= EXPORT_NAME_MAX_BYTES) return (stem + suffix).replace(/\.$/, '_')
  return `${shorten(stem, EXPORT_NAME_MAX_BYTES - byteLength(`…${suffix}`))}…${suffix}`
}

function shorten(stem: string, bytes: number): string {
  let kept = ''
  for (const cluster of splitGraphemes(stem)) {
    if (byteLength(kept + cluster) > bytes) break
    kept += cluster
  }
  if (kept === '') throw new Error('ERR_FILE_NAME_TOO_LONG')
  return kept
}
