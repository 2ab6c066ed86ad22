import { randomUUID } from 'node:crypto'
import { lstat, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { writeNewFile } from '../lib/index.ts'
import { FilePlatformError } from './errors.ts'

async function assertPlain(destination: string): Promise<void> {
  const stats = await lstat(destination).catch((error) => {
    if (error.code !== 'ENOENT') throw error
  })
  if (stats && !stats.isFile()) throw new FilePlatformError('ERR_ARGUMENT')
}

/**
 * Puts the bytes where the user wants them, all or none. `assertCurrent` may still call it off once
 * they are written.
 */
export async function saveFileBytes(
  bytes: Uint8Array,
  destination: string,
  assertCurrent?: () => void,
): Promise<void> {
  await assertPlain(destination)
  const temporary = join(dirname(destination), `.quorl-save-${randomUUID()}`)
  try {
    await writeNewFile(temporary, bytes)
    assertCurrent?.()
    await rename(temporary, destination)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}
