/**
 * Maps audio MIME types, in any letter case, to file extensions; unlisted ones and null get
 * `.m4a`.
 */
const EXTENSIONS = new Map([
  ['audio/aac', '.aac'],
  ['audio/mpeg', '.mp3'],
  ['audio/wav', '.wav'],
  ['audio/x-wav', '.wav'],
])

export const voiceExtFromMime = (mime: string | null | undefined): string =>
  EXTENSIONS.get(mime?.toLowerCase() ?? '') ?? '.m4a'
