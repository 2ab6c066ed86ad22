import type { Socket } from 'node:net'
import type { Readable } from 'node:stream'
import { MOST_START_MS, startAlone } from './sandbox.ts'
import { type Answer, type Request, WORDS_BYTES, wordsOf } from './words.ts'

export type Wish = Omit<Request, 'bytes'>

export interface Opened {
  readonly width: number
  readonly height: number
  /** The file itself where nothing was drawn. */
  readonly picture: Uint8Array
  readonly isDrawn: boolean
}

const IDLE_MS = 60_000
/** A start holds up the program for a moment, and takes longer than many a picture. */
const SOON_MS = 50
/** How many times longer than on a quiet computer honest work may take. */
const PATIENCE = 10
/** More than any drawing takes up. */
const MOST_ANSWER_BYTES = 256 * 1024 * 1024

const isCount = (value: unknown): boolean => Number.isSafeInteger(value) && Number(value) >= 0

/** Reads exactly so many bytes at a time. Fails where the other side has ended. */
function createReader(from: Readable) {
  const chunks: AsyncIterator<Buffer> = from[Symbol.asyncIterator]()
  let rest: Buffer = Buffer.alloc(0)

  return async (size: number): Promise<Buffer> => {
    const parts: Buffer[] = [rest]
    let length = rest.length
    while (length < size) {
      const { done, value } = await chunks.next()
      if (done) throw new Error('the process has ended')
      parts.push(value)
      length += value.length
    }
    const all = Buffer.concat(parts, length)
    rest = Buffer.from(all.subarray(size)) // a part would keep the whole
    return all.subarray(0, size)
  }
}

type DecoderProcess = Awaited<ReturnType<typeof startProcess>>

async function startProcess(mostBytes: number) {
  const child = await startAlone(mostBytes)
  const read = createReader(child.stdout)
  const end = () => void child.kill('SIGKILL')
  child.on('error', end)
  child.stdin.on('error', end) // it has ended before it had the whole file

  const deadline = setTimeout(end, MOST_START_MS)
  await read(WORDS_BYTES).finally(() => clearTimeout(deadline)) // it is ready
  // The program may end without it.
  for (const each of [child, child.stdin as Socket, child.stdout as Socket]) each.unref()

  return {
    end,

    /** Without a width where the file cannot be opened. Nothing where that has ended the process. */
    async open(wish: Wish, file: Uint8Array): Promise<Opened | undefined> {
      // It minds its limit itself, which is one of work and not of time.
      const deadline = setTimeout(end, PATIENCE * wish.mostMs)
      child.stdin.write(wordsOf({ ...wish, bytes: file.length }))
      child.stdin.write(file)
      try {
        const { width, height, bytes }: Answer = JSON.parse((await read(WORDS_BYTES)).toString())
        // What has taken the process over may say anything.
        if (![width, height, bytes].every(isCount) || bytes > MOST_ANSWER_BYTES) return end()
        const drawn = await read(bytes)
        const isDrawn = drawn.length > 0
        return { width, height, picture: isDrawn ? drawn : file, isDrawn }
      } catch {
        return end()
      } finally {
        clearTimeout(deadline)
      }
    },
  }
}

export interface ProcessesOptions {
  readonly most: number
  /** So many stay, once they have come: whoever looks at a picture does not wait for their start. */
  readonly least: number
  /** Each has so much memory. */
  readonly mostBytes: number
}

/** Opens files in several processes. They come with the first ones, and go a while after the last. */
export function createProcesses({ most, least, mostBytes }: ProcessesOptions) {
  const idle: DecoderProcess[] = []
  const waiting: PromiseWithResolvers<DecoderProcess>[] = []
  let count = 0
  let quiet: NodeJS.Timeout | undefined

  function start(): void {
    count++
    startProcess(mostBytes).then(release, (error) => {
      waiting.shift()?.reject(error)
      lose()
    })
  }

  function lose(): void {
    count--
    startMore()
  }

  function startMore(): void {
    if (waiting.length > 0 && count < most) start()
  }

  /** Whichever is free first. */
  function obtain(): DecoderProcess | Promise<DecoderProcess> {
    const process = idle.pop()
    if (process) return process
    const wish = Promise.withResolvers<DecoderProcess>()
    waiting.push(wish)
    if (count === 0) start()
    else setTimeout(startMore, SOON_MS)
    return wish.promise
  }

  function release(process: DecoderProcess): void {
    const next = waiting.shift()
    if (next) next.resolve(process)
    else idle.push(process)
    clearTimeout(quiet)
    quiet = setTimeout(shrink, IDLE_MS).unref()
  }

  function shrink(): void {
    for (const process of idle.splice(least)) {
      count--
      process.end()
    }
  }

  return async (wish: Wish, file: Uint8Array): Promise<Opened | undefined> => {
    const process = await obtain()
    const opened = await process.open(wish, file)
    if (opened) release(process)
    else lose() // that has ended it
    return opened?.width ? opened : undefined
  }
}
