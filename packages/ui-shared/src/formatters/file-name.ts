const BIDI_CONTROL = /[\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/g

/** Names what would change the order of the letters: "gpj.exe" must not pass for a picture. */
export const formatFileNameForDisplay = (name: string): string =>
  name.replace(
    BIDI_CONTROL,
    (control) => `[U+${control.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}]`,
  )

/** In parts that give the name again: where room is short, the extension stays. */
export function splitFileNameDisplay(name: string): {
  readonly stem: string
  readonly qualifier: string
  readonly extension: string
} {
  const [, stem = name, qualifier = '', extension = ''] =
    /^(.+?)(\.[^.]+)?(\.[^.]+)$/s.exec(name) ?? []
  return { stem, qualifier, extension }
}
