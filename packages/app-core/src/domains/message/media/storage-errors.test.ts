/*
 * Pins down how much room a download asks for, which failures are blamed on the disk, and which
 * are worth repeating. The errors are built by hand, some with a cause inside, because the disk
 * checks look behind the outer error.
 */
import { expect, it } from 'vitest'
import { ServiceError } from '../../../gateways/index.ts'
import {
  classifyTransferStorageError,
  downloadRequiredBytes,
  isRetryableTransferNetworkError,
} from './storage-errors.ts'

const MIB = 1024 * 1024
const coded = (code: string, cause?: unknown) => Object.assign(new Error(code, { cause }), { code })

it('knows how much room the rest of a download takes', () => {
  const sizes = [8 * MIB, 8 * MIB, 4 * MIB]
  // The peak comes at the second piece: 16 MiB of plain bytes, its sealed form and the next one's,
  // 12 MiB + 32, and the reserve of 8 MiB.
  expect(downloadRequiredBytes(sizes, 0, 0)).toBe(36 * MIB + 32)
  // For the last piece, 20 MiB plain and 4 MiB + 16 sealed, less what is on the disk, leave 4 MiB;
  // the reserve makes it 12.
  expect(downloadRequiredBytes(sizes, 2, 20 * MIB + 16)).toBe(12 * MIB)
})

it.each([
  ['a full disk', coded('X', coded('ENOSPC')), 100, 'ERR_MEDIA_STORAGE_FULL'],
  ['a file that a full disk has lost', coded('ENOENT'), 1, 'ERR_MEDIA_STORAGE_FULL'],
  ['a file that is gone', coded('ENOENT'), 100, 'ERR_VIDEO_TEMP_MISSING'],
  ['a broken line', coded('ECONNRESET'), 1, 'ECONNRESET'],
  ['a server without the file', new ServiceError('ERR_X', 'ENOENT', 404), 100, 'ERR_X'],
])('says what a failure means for the disk: %s', (_, error, availableBytes, code) => {
  // With 10 bytes required, a row with 1 available is short of room and one with 100 is not.
  const storage = { stage: 'save_cache', requiredBytes: 10, availableBytes }
  expect(classifyTransferStorageError(error, storage)).toMatchObject({ code })
})

// A status decides before the message does, so 403 is final though its text says timeout. A full
// disk behind a broken connection rules out a repeat as well.
it.each([
  [new ServiceError('ERR_UPLOAD', 'HTTP', 503), true],
  [new ServiceError('ERR_UPLOAD', 'HTTP', 429), true],
  [new ServiceError('ERR_UPLOAD', 'timeout', 403), false],
  [new ServiceError('ERR_TIMEOUT', ''), true],
  [new TypeError('fetch failed'), true],
  [coded('ERR_VIDEO_SIZE'), false],
  [coded('ECONNRESET', coded('ENOSPC')), false],
  [new Error('something else'), false],
])('repeats only what may succeed in a moment: %o', (error, isRepeated) => {
  expect(isRetryableTransferNetworkError(error)).toBe(isRepeated)
})
