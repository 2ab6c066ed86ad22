import { randomUUID } from 'node:crypto'
import { rename, rm } from 'node:fs/promises'
import { resolve, sep } from 'node:path'
import { writeNewFile } from '@quorl/platform-desktop/lib'
import type { LogFile } from './log-files.ts'

export const isInside = (directory: string, path: string): boolean =>
  resolve(path).startsWith(resolve(directory) + sep)

const timeOf = (line: string): unknown => JSON.parse(line).t

/** What the header says of a file. */
export function describeFile(kind: string, { number, bytes }: LogFile) {
  const first = bytes.subarray(0, bytes.indexOf('\n')).toString()
  const last = bytes.subarray(bytes.lastIndexOf('\n', -2) + 1).toString()
  return { kind, n: number, bytes: bytes.length, first: timeOf(first), last: timeOf(last) }
}

/** The destination holds all of it, or what it held before. */
export async function writeExport(destination: string, content: Uint8Array): Promise<void> {
  const temporary = `${destination}.${randomUUID()}.tmp`
  try {
    await writeNewFile(temporary, content)
    await rename(temporary, destination)
  } finally {
    await rm(temporary, { force: true })
  }
}
