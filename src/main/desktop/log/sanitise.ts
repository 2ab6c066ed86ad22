const SECRET_NAME =
  /token|secret|password|passwd|privkey|mnemonic|signature|credential|cookie|authorization|private.?key|^(?:seed|sig|key|body|text|path|url)$/i

/** As in a field for a secret key. */
const SECRET_KEY_NAME = /[a-z]Sk$/

const REPLACEMENTS: readonly (readonly [RegExp, string])[] = [
  [/Bearer\s+[\w.~+/=-]+/gi, 'Bearer ***'],
  [/eyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]+/g, 'eyJ***'],
  [/(^|[?&;\s])(access_token|token|password|secret|signature|sig|key)=[^&\s"';]+/gi, '$1$2=***'],
  [
    /("[^"]*(?:token|secret|password|passwd|privkey|mnemonic|signature|private_?key)[^"]*"\s*:\s*)"(?:[^"\\]|\\.)*"/gi,
    '$1"***"',
  ],
  [/quorl-(?:media|avatar):\/\/[^\s"']*/gi, '<local resource>'],
]

const MAX_LENGTH = 2000

/** What the log may keep of a field: neither a secret nor a text that carries one. */
export function sanitise(name: string, value: unknown): unknown {
  if (value !== null && value !== undefined) {
    if (SECRET_NAME.test(name) || SECRET_KEY_NAME.test(name)) return '***'
  }
  if (typeof value !== 'string') return value
  const masked = REPLACEMENTS.reduce((text, [pattern, mask]) => text.replace(pattern, mask), value)
  return masked.slice(0, MAX_LENGTH)
}
