import { appendFile, mkdir, readFile, rename, stat, truncate } from 'node:fs/promises'
import { join } from 'node:path'

const LINE_FEED = 0x0a

export interface LogFile {
  readonly number: number
  readonly bytes: Buffer
}

export interface LogFilesOptions {
  readonly directory: string
  readonly kind: string
  readonly count: number
  readonly maxBytes: number
}

async function orMissing<T>(work: Promise<T>): Promise<T | undefined> {
  try {
    return await work
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

/** The files of one kind of events, in whole lines. Number 0 is written to; higher ones are older. */
export function createLogFiles({ directory, kind, count, maxBytes }: LogFilesOptions) {
  const pathOf = (number: number) => join(directory, `app-${kind}-${number}.jsonl`)
  const active = pathOf(0)
  let isWhole = false

  /** A crash may have left half a line, which the next one would be glued to. */
  async function repair(): Promise<void> {
    if (isWhole) return
    const bytes = await orMissing(readFile(active))
    if (bytes && bytes.length > 0 && bytes.at(-1) !== LINE_FEED) {
      await truncate(active, bytes.lastIndexOf(LINE_FEED) + 1)
    }
    isWhole = true
  }

  async function rotate(): Promise<void> {
    for (let number = count - 1; number > 0; number--) {
      await orMissing(rename(pathOf(number - 1), pathOf(number)))
    }
  }

  async function write(lines: readonly string[]): Promise<void> {
    await mkdir(directory, { recursive: true, mode: 0o700 })
    await repair()
    let size = (await orMissing(stat(active)))?.size ?? 0
    let batch = ''
    const flush = async () => {
      if (batch) await appendFile(active, batch, { mode: 0o600 })
      batch = ''
    }
    for (const line of lines) {
      const bytes = Buffer.byteLength(line)
      if (size > 0 && size + bytes > maxBytes) {
        await flush()
        await rotate()
        size = 0
      }
      batch += line
      size += bytes
    }
    await flush()
  }

  return {
    async append(lines: readonly string[]): Promise<void> {
      try {
        await write(lines)
      } catch (error) {
        isWhole = false
        throw error
      }
    },

    /** The complete lines of each file that has any, the oldest first. */
    async read(): Promise<LogFile[]> {
      const found: LogFile[] = []
      for (let number = count - 1; number >= 0; number--) {
        const bytes = await orMissing(readFile(pathOf(number)))
        const end = (bytes?.lastIndexOf(LINE_FEED) ?? -1) + 1
        if (bytes && end > 0) found.push({ number, bytes: bytes.subarray(0, end) })
      }
      return found
    },
  }
}
