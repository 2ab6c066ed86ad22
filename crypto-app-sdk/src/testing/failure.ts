import { expect } from 'vitest'

/** Matches the toolkit's own error with this code, and no error of a library below it. */
export const failure = (code: string) => expect.objectContaining({ name: 'CryptoError', code })
