/*
 * Changes a file from within the chunk callback, while `readChecked` is still reading it, and
 * expects the matching refusal.
 */
import { appendFile, rename, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryDirectory } from '../../../persistence/src/testing/database.ts'
import { readChecked } from './checked-read.ts'

/** More than one chunk. */
const SIZE = 300_000

/**
 * Same size and same bytes, but another inode under the path.
 */
async function replace(path: string): Promise<void> {
  await writeFile(`${path}.new`, Buffer.alloc(SIZE))
  await rename(`${path}.new`, path)
}

it.each([
  ['grows', (path: string) => appendFile(path, 'x'), 'ERR_FILE_UNAVAILABLE'],
  ['grows beyond the limit', (path: string) => appendFile(path, 'xx'), 'ERR_FILE_TOO_LARGE'],
  ['shrinks', (path: string) => truncate(path, SIZE - 1), 'ERR_FILE_UNAVAILABLE'],
  ['is replaced by its like', replace, 'ERR_FILE_UNAVAILABLE'],
])('refuses a file that %s while it is read', async (_, change, code) => {
  const path = join(temporaryDirectory(), 'file')
  await writeFile(path, Buffer.alloc(SIZE))
  expect(await readChecked(path, SIZE)).toMatchObject({ size: SIZE })

  let changed: Promise<void> | undefined
  // The limit leaves room for one more byte: growing by one fails the final comparison, growing by
  // two the limit. `??=` makes the change happen once, though several chunks arrive.
  const reading = readChecked(path, SIZE + 1, () => {
    changed ??= change(path)
    return changed
  })
  await expect(reading).rejects.toThrow(code)
})
