/*
 * Reads a regular file once, in chunks, and returns its size and SHA-256 only if it stayed the
 * same throughout. The path is examined before opening and again after reading, the open handle at
 * both ends of the reading, and the results must agree.
 */
import { createHash } from 'node:crypto'
import { type BigIntStats, constants } from 'node:fs'
import { type FileHandle, lstat, open } from 'node:fs/promises'
import { FilePlatformError } from './errors.ts'

const CHUNK = 256 * 1024
/** Not through a link, and without waiting for whoever might feed a pipe. */
const READ_ONLY = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK

export const openToRead = (path: string): Promise<FileHandle> => open(path, READ_ONLY)

function assertSame(is: boolean): void {
  if (!is) throw new FilePlatformError('ERR_FILE_UNAVAILABLE')
}

const isSameFile = (path: BigIntStats, opened: BigIntStats): boolean =>
  path.isFile() && opened.isFile() && path.ino === opened.ino && path.dev === opened.dev

/**
 * The size and the digest of a file that stayed as it was meanwhile. A chunk's memory is used again
 * once `onChunk` has finished with it.
 */
export async function readChecked(
  path: string,
  maxBytes: number,
  onChunk?: (chunk: Uint8Array) => Promise<void>,
) {
  const before = await lstat(path, { bigint: true })
  assertSame(before.isFile())
  const file = await openToRead(path)
  try {
    const opened = await file.stat({ bigint: true })
    assertSame(isSameFile(before, opened))
    // Refuses early by the stated size; the check in the loop catches a file that grows later.
    if (opened.size > maxBytes) throw new FilePlatformError('ERR_FILE_TOO_LARGE')

    const hash = createHash('sha256')
    const buffer = Buffer.allocUnsafe(CHUNK)
    let size = 0
    for (;;) {
      // A read may return fewer bytes than asked for, so the position follows the bytes received,
      // and only zero means the end.
      const { bytesRead } = await file.read(buffer, 0, CHUNK, size)
      if (bytesRead === 0) break
      size += bytesRead
      if (size > maxBytes) throw new FilePlatformError('ERR_FILE_TOO_LARGE')
      const chunk = buffer.subarray(0, bytesRead)
      hash.update(chunk)
      await onChunk?.(chunk)
    }

    const [after, now] = [await file.stat({ bigint: true }), await lstat(path, { bigint: true })]
    // Catches a rewrite of equal length, which the size alone would not show.
    const isUnchanged = opened.mtimeNs === after.mtimeNs && opened.ctimeNs === after.ctimeNs
    assertSame(isUnchanged && opened.size === BigInt(size))
    // After a rename over the path, the handle still sees the old file, so the path is looked up
    // again.
    assertSame(isSameFile(now, after) && now.size === after.size)
    return { size, digest: hash.digest('hex') }
  } finally {
    await file.close()
  }
}
