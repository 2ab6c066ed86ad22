import type { ErrorCode } from '@quorl/app-core/lib'
import { desktopTrace } from './installed.ts'

interface Cause {
  /** Of the system, the database and the stores. */
  readonly codes: readonly string[]
  /** For the person at the console. */
  readonly cause: string
  /** What a page is told, where it has words for it. */
  readonly code?: ErrorCode
}

const DENIED: Cause = {
  codes: ['EACCES', 'EPERM', 'EROFS', 'SQLITE_READONLY', 'SQLITE_CANTOPEN'],
  cause: 'the profile cannot be written to',
}

/** What is wrong with the computer. */
const CAUSES: readonly Cause[] = [
  {
    codes: ['ENOSPC', 'EDQUOT', 'SQLITE_FULL'],
    cause: 'the disk is full',
    code: 'ERR_DISK_FULL',
  },
  {
    // As a rule it is full: the database first needs room for its index of the log.
    codes: ['EIO', 'SQLITE_IOERR'],
    cause: 'the disk fails, or is full',
    code: 'ERR_DISK_FULL',
  },
  {
    codes: ['ERR_SECURE_STORAGE_UNAVAILABLE'],
    cause: 'the keyring is missing or locked, and it holds the key to what is saved',
  },
  {
    codes: ['ERR_SECURE_STORAGE_READ'],
    // Nothing tells the two apart.
    cause: 'the saved secrets do not open: the keyring is another one, or their file is damaged',
  },
  {
    codes: ['SQLITE_CORRUPT', 'SQLITE_NOTADB', 'ERR_STORAGE_CORRUPT'],
    cause: 'a file of the profile is damaged',
    code: 'ERR_STORAGE_CORRUPT',
  },
  DENIED,
]

function* codesIn(error: unknown): Generator<string> {
  if (!(error instanceof Error)) return
  if ('code' in error) yield String(error.code)
  const { cause, causes, errors } = error as { cause?: unknown; causes?: unknown; errors?: unknown }
  for (const inner of [cause, causes, errors].flat()) yield* codesIn(inner)
}

function causeOf(error: unknown): Cause | undefined {
  const found = [...codesIn(error)]
  // The database adds to some what it was about to do.
  const isOneOf = (codes: readonly string[]) =>
    found.some((code) => codes.some((known) => code === known || code.startsWith(`${known}_`)))
  return CAUSES.find(({ codes }) => isOneOf(codes))
}

export const isDiskFull = (error: unknown): boolean => causeOf(error)?.code === 'ERR_DISK_FULL'
export const isAccessDenied = (error: unknown): boolean => causeOf(error) === DENIED

/** For the person at the console. Answers what a page can be told, if it has words for that. */
export function tellCause(error: unknown): ErrorCode | undefined {
  const known = causeOf(error)
  if (!known) return undefined
  console.error(`[desktop] cause: ${known.cause}`)
  desktopTrace('proc.cause', { msg: known.cause })
  return known.code
}
