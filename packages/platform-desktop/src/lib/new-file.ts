import type { BigIntStats } from 'node:fs'
import { open } from 'node:fs/promises'

/** Fails where something is. Afterwards the file is on the disk, for its owner alone. */
export async function writeNewFile(path: string, bytes: Uint8Array): Promise<BigIntStats> {
  const file = await open(path, 'wx', 0o600)
  try {
    await file.writeFile(bytes)
    await file.sync()
    return await file.stat({ bigint: true })
  } finally {
    await file.close()
  }
}
