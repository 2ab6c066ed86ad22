import { didHex, messageOf } from '../../../lib/index.ts'

/** Enough to tell the accounts of one installation apart. */
export const shortHex = (did: string): string => didHex(did).slice(0, 8)

/** Logs a failure that must not stop the work. */
export const warning =
  (what: string) =>
  (error: unknown): void =>
    console.warn(what, messageOf(error))
