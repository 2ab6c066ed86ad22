import type { ErrorCode } from '@quorl/app-core/lib'
import { desktopTrace } from './installed.ts'

const MOST_CALLS = 5
const TOLD_AGAIN_MS = 60 * 60_000

/** When each place was told last. */
const told = new Map<string, number>()

/** Of each error that was asked about: only who asks first is told. */
const known = new WeakMap<Error, readonly string[]>()

/**
 * Where an error was made, the innermost call first. Its `stack` has that behind its message, whose lines
 * may look the same: so this asks for the calls themselves. They are gone once the `stack` was read.
 */
export function callsOf(error: unknown): readonly string[] {
  if (!(error instanceof Error)) return []
  const { prepareStackTrace } = Error
  Error.prepareStackTrace = (made, sites) => {
    const calls = sites.map(String)
    known.set(made, calls)
    return [made, ...calls].join('\n    at ')
  }
  try {
    void error.stack
  } catch {
    // whoever chose its text can make that unreadable
  } finally {
    Error.prepareStackTrace = prepareStackTrace
  }
  return known.get(error) ?? []
}

/** What fails with each key is told once an hour. */
function tellPlace(kind: 'hidden' | 'unexpected', error: unknown, what: Record<string, string>) {
  const calls = callsOf(error).slice(0, MOST_CALLS)
  // Without folders, whose names may have spaces.
  const at = calls.map((call) => call.replace(/[^ (]*\/(.*\/)?/, '')).join(' < ')
  const fields = { ...what, at }
  const place = JSON.stringify([kind, fields])
  const now = performance.now()
  if (now - (told.get(place) ?? -TOLD_AGAIN_MS) < TOLD_AGAIN_MS) return
  told.set(place, now)
  desktopTrace(`proc.${kind}`, fields)
  console.error(`[desktop] ${kind}_failure`, fields)
}

/**
 * For what the program has no code for. It tells neither the text nor a name or code that an error was
 * given, which may be somebody else's.
 */
export function tellUnexpected(error: unknown): void {
  const name = error instanceof Error ? Object.getPrototypeOf(error).constructor.name : typeof error
  tellPlace('unexpected', error, { name })
}

/** For a code of the program that no page is told. */
export const tellHidden = (error: unknown, code: ErrorCode): void =>
  tellPlace('hidden', error, { code })
