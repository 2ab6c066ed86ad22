import { AppCoreError, parseJson } from '../../../lib/index.ts'

/** Reads stored JSON. A parser's own message quotes the text, and would bring keys into the log. */
export function parseSecret(text: string): unknown {
  const value = parseJson(text)
  if (value === undefined) throw new AppCoreError('ERR_SECRET_DAMAGED', 'no JSON')
  return value
}
