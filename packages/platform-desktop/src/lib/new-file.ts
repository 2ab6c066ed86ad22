import { open } from 'node:fs/promises'

/** Fails if the path exists. Afterwards the file is on the disk, for its owner alone. */
export async function writeNewFile(path: string, bytes: Uint8Array): Promise<void> {
  const file = await open(path, 'wx', 0o600)
  try {
    await file.writeFile(bytes)
    await file.sync()
  } finally {
    await file.close()
  }
}
