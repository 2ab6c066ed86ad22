import { sha256 } from '../lib/bytes.ts'
import { toBytes, valuesAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { formOf } from './forms.ts'

/** A list of DIDs is signed as one digest, whatever its order. */
function digest(values: unknown[], path: string): Uint8Array {
  return sha256(...values.map((value) => toBytes(value, path, 16)).sort(Buffer.compare))
}

/**
 * The layout `login:v1 did deviceId timestamp` names a tag and the paths of the body's fields that
 * follow it, each in the form of its name, without anything between them.
 */
export function signedBytes(layout: string, body: Json): Uint8Array {
  const [tag, ...paths] = layout.split(' ')
  const fields = paths.flatMap((path) => {
    const values = valuesAt(body, path)
    if (path === 'subjectDids[]') return [digest(values, path)]
    const form = formOf(path.slice(path.lastIndexOf('.') + 1))
    return values.map((value) => form(value, path))
  })
  return Buffer.concat([Buffer.from(`kestro:${tag}`), ...fields])
}
