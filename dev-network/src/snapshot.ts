/*
 * Holds the state in memory and mirrors it as JSON in one file. Callers change `state` directly,
 * and a timer or `close` writes it out. `tagged` and `untagged` must stay mirror images, or a map
 * would come back as a plain object.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { createState, type State } from './state.ts'

const EVERY_MS = 5000

/** Maps, sets and bytes, which JSON does not know, as records with one telling key. */
function tagged(this: Record<string, unknown>, key: string): unknown {
  // Read from the holder, because JSON.stringify has by then called `toJSON`, which turns a Buffer
  // into a plain object.
  const value = this[key]
  if (value instanceof Map) return { $map: [...value] }
  if (value instanceof Set) return { $set: [...value] }
  if (value instanceof Uint8Array) return { $bytes: Buffer.from(value).toString('base64') }
  return value
}

function untagged(_: string, value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if ('$map' in value) return new Map(value.$map as [unknown, unknown][])
  if ('$set' in value) return new Set(value.$set as unknown[])
  if ('$bytes' in value) return new Uint8Array(Buffer.from(String(value.$bytes), 'base64'))
  return value
}

export const serializeState = (state: State): string => JSON.stringify(state, tagged)

export const parseState = (text: string): State => ({
  ...createState(),
  ...JSON.parse(text, untagged),
})

/** Keeps the state in a file: every few seconds, and whenever `save` is called. */
export function openSnapshot(file: string) {
  mkdirSync(dirname(file), { recursive: true })
  const state = existsSync(file) ? parseState(readFileSync(file, 'utf8')) : createState()
  let written = ''

  function save(): void {
    const text = serializeState(state)
    if (text === written) return
    writeFileSync(`${file}.new`, text, { mode: 0o600 })
    // The rename comes last, so a crash while writing leaves the former file whole.
    renameSync(`${file}.new`, file)
    written = text
  }
  // The timer does not keep the process alive, so the last changes need `close`.
  const timer = setInterval(save, EVERY_MS).unref()

  return {
    state,
    close(): void {
      clearInterval(timer)
      save()
    },
  }
}
