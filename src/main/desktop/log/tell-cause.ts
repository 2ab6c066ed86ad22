import { desktopTrace } from './installed.ts'

/** What is wrong with the computer, by the codes of the system, the database and the stores. */
const CAUSES = [
  { codes: ['ENOSPC', 'EDQUOT', 'SQLITE_FULL'], cause: 'the disk is full' },
  { codes: ['EIO', 'SQLITE_IOERR'], cause: 'the disk fails, or is full' },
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
  },
  {
    codes: ['EACCES', 'EPERM', 'EROFS', 'SQLITE_READONLY', 'SQLITE_CANTOPEN'],
    cause: 'the profile cannot be written to',
  },
]

function* codesIn(error: unknown): Generator<string> {
  if (!(error instanceof Error)) return
  if ('code' in error) yield String(error.code)
  const { cause, causes, errors } = error as { cause?: unknown; causes?: unknown; errors?: unknown }
  for (const inner of [cause, causes, errors].flat()) yield* codesIn(inner)
}

/** For the person at the console: a page says no more than that something has failed. */
export function tellCause(error: unknown): void {
  const found = [...codesIn(error)]
  // The database adds to some what it was about to do.
  const isOneOf = (codes: readonly string[]) =>
    found.some((code) => codes.some((known) => code === known || code.startsWith(`${known}_`)))
  const known = CAUSES.find(({ codes }) => isOneOf(codes))
  if (!known) return
  console.error(`[desktop] cause: ${known.cause}`)
  desktopTrace('proc.cause', { msg: known.cause })
}
