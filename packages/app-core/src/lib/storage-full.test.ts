/*
 * Table of failures, nested and flat, with the verdict expected for each.
 */
import { expect, it } from 'vitest'
import { isStorageFullError } from './storage-full.ts'

/**
 * An error that is its own cause: the search through causes has to end here too.
 */
const circular = new Error('ERR_WRITE')
circular.cause = circular

it.each([
  [new Error('ERR_WRITE', { cause: new Error('ENOSPC: write') }), true],
  [{ nativeError: { underlyingError: { code: 'ERR_MEDIA_STORAGE_FULL' } } }, true],
  [Object.assign(new Error('write'), { code: 'ENOSPC' }), true],
  ['no space left on device', true],
  [Object.assign(new Error('ENOSPC'), { status: 507 }), false],
  ['ENOSPCX', false],
  [circular, false],
  [null, false],
])('tells a full disk from other failures: %o', (error, full) => {
  expect(isStorageFullError(error)).toBe(full)
})
