/*
 * Collects events as lines of JSON in memory and brings them to numbered files in the background.
 * `trace` picks one of two channels, key or detail, cleans the fields and adds the line to that
 * channel's buffer; a timer or an explicit `flush` then writes both buffers. Writing, clearing and
 * exporting share one queue, so none of them meets files that another is changing. Lines that
 * cannot be written are counted, and the header of an export reports the counts.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { createSerialQueue } from '@quorl/app-core/lib'
import { describeFile, isInside, writeExport } from './export.ts'
import { createLineBuffer } from './line-buffer.ts'
import { createLogFiles } from './log-files.ts'
import { sanitise } from './sanitise.ts'

export type LogProfile = 'prod' | 'test'

/** Of the program and its machine, for whoever reads an exported log. Asked at each export. */
export type LogInfo = () => Readonly<Record<string, string | undefined>>

const MIB = 1024 * 1024
/**
 * For a single file. With the numbers of files below, the key channel keeps about 6 MiB in `prod`
 * and 12 in `test`, the detail channel about 44 in `test`.
 */
const MAX_FILE_BYTES = { prod: 2 * MIB, test: 4 * MIB }

/** Too many for a user's installation. */
const DETAIL_EVENTS = ['log', 'net.http', 'rx.arrive']

const FLUSH_BYTES = 64 * 1024
const FLUSH_MS = 2000

function createChannel(directory: string, profile: LogProfile, kind: 'key' | 'detail') {
  // The most lines that wait in memory, and the number of files.
  const [maxLines, count] = kind === 'key' ? [2000, 3] : [5000, 11]
  const maxBytes = MAX_FILE_BYTES[profile]
  return {
    kind,
    isOff: kind === 'detail' && profile === 'prod',
    buffer: createLineBuffer(maxLines),
    files: createLogFiles({ directory: join(directory, profile), kind, count, maxBytes }),
  }
}

type Channel = ReturnType<typeof createChannel>

/** What happened, as lines of JSON in the profile. Tracing neither waits nor fails. */
export class DesktopAppLog {
  readonly #root: string
  readonly #profile: LogProfile
  readonly #info: LogInfo
  readonly #now: () => number
  readonly #key: Channel
  readonly #detail: Channel
  readonly #inTurn = createSerialQueue()
  #timer: NodeJS.Timeout | undefined
  /**
   * True only during a flush that the timer began.
   */
  #isFlushing = false
  #writeErrors = 0
  #lastError: string | undefined

  constructor(root: string, profile: LogProfile, info: LogInfo, now = Date.now) {
    this.#root = root
    this.#profile = profile
    this.#info = info
    this.#now = now
    this.#key = createChannel(root, profile, 'key')
    this.#detail = createChannel(root, profile, 'detail')
  }

  trace(ev: string, fields: Readonly<Record<string, unknown>> = {}): void {
    const { isOff, buffer } = DETAIL_EVENTS.includes(ev) ? this.#detail : this.#key
    if (isOff) return
    try {
      const safe = Object.entries(fields).map(([name, value]) => [name, sanitise(name, value)])
      // Time and event come last, so that fields named `t` or `ev` cannot replace them.
      buffer.add(`${JSON.stringify({ ...Object.fromEntries(safe), t: this.#now(), ev })}\n`)
    } catch {
      return // a field that JSON cannot hold
    }
    // A full buffer moves a waiting timer forward to now. Otherwise a running timer is left alone:
    // if every line restarted it, steady tracing would put off the write again and again.
    if (buffer.bytes >= FLUSH_BYTES) this.#schedule(0)
    else if (this.#timer === undefined) this.#schedule(FLUSH_MS)
  }

  /** Settles once everything traced so far is on the disk or counted as dropped. */
  async flush(): Promise<void> {
    await this.#inTurn(() => this.#write())
  }

  /** Forgets all that was traced so far, in memory and on the disk. */
  clear(): Promise<void> {
    return this.#inTurn(async () => {
      // Emptied in its turn rather than at the call, so lines traced while an earlier write still
      // runs are forgotten too.
      for (const { buffer } of [this.#key, this.#detail]) buffer.take()
      await rm(this.#root, { recursive: true, force: true })
    })
  }

  /** All complete lines in one file, behind a line that describes them. Fails with a text for people. */
  exportTo(destination: string): Promise<void> {
    return this.#inTurn(async () => {
      // Checked before anything is written. The write that follows brings waiting lines to the
      // disk, because the export is collected from the files alone.
      if (isInside(this.#root, destination)) throw new Error('请选择日志目录以外的位置')
      if (!(await this.#write())) throw new Error(`日志写入失败 (${this.#lastError})`)
      await writeExport(destination, await this.#collect())
    })
  }

  #schedule(delay: number): void {
    // Lines that arrive during such a flush need no timer; `#flushByItself` looks for them when it
    // is done.
    if (this.#isFlushing) return
    clearTimeout(this.#timer)
    // Without `unref` a waiting timer would keep the process alive.
    this.#timer = setTimeout(() => void this.#flushByItself(), delay).unref()
  }

  async #flushByItself(): Promise<void> {
    this.#isFlushing = true
    // Failed appends are caught in `#write`, so they do not keep the flag below from being reset.
    await this.flush()
    this.#isFlushing = false
    if (this.#key.buffer.bytes + this.#detail.buffer.bytes > 0) this.#schedule(FLUSH_MS)
  }

  /** Answers whether all of it was written. */
  async #write(): Promise<boolean> {
    // This write takes along what the timer was set for.
    clearTimeout(this.#timer)
    this.#timer = undefined
    const errorsBefore = this.#writeErrors
    for (const { buffer, files } of [this.#key, this.#detail]) {
      // Taken before the wait: lines traced during the append go into the next batch and are
      // neither lost nor written twice.
      const lines = buffer.take()
      try {
        if (lines.length > 0) await files.append(lines)
      } catch (error) {
        // The lines are not put back, so a disk that stays full cannot make memory grow. The loop
        // goes on, and the other channel still gets its chance.
        buffer.countDropped(lines.length)
        this.#writeErrors++
        this.#lastError = (error as NodeJS.ErrnoException).code ?? 'ERR_LOG_WRITE'
      }
    }
    // Compares with the count from the start, so failures of earlier writes do not spoil this
    // answer.
    return this.#writeErrors === errorsBefore
  }

  async #collect(): Promise<Buffer> {
    const files = []
    const missing = []
    const contents = []
    for (const { kind, isOff, files: written } of [this.#key, this.#detail]) {
      const found = isOff ? [] : await written.read()
      files.push(...found.map((file) => describeFile(kind, file)))
      contents.push(...found.map(({ bytes }) => bytes))
      // Tells a channel that is switched off from one that has nothing to show, so that a reader
      // of the export does not take the gap for a loss.
      if (isOff) missing.push({ kind, reason: 'disabled-by-profile' })
      else if (found.length === 0) missing.push({ kind, reason: 'no-complete-lines' })
    }
    if (files.length === 0) throw new Error('没有可导出的完整日志')
    // Built after the files were read, as it lists their sizes and times. Without a failed write
    // `lastError` is undefined, and JSON leaves it out.
    const header = {
      t: this.#now(),
      ev: 'export.header',
      ...this.#info(),
      profile: this.#profile,
      files,
      missing,
      writer: { writeErrors: this.#writeErrors, lastError: this.#lastError },
      dropped: { key: this.#key.buffer.dropped, detail: this.#detail.buffer.dropped },
    }
    // The key files come first, then the detail files, each group in the order in which it was
    // read.
    return Buffer.concat([Buffer.from(`${JSON.stringify(header)}\n`), ...contents])
  }
}
