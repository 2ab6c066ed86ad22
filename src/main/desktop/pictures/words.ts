import type { Task } from './decoder-process.ts'

/** What the program says to a process that opens pictures. The file follows. */
export interface Request {
  readonly task: Task
  readonly bytes: number
  /** How long it may keep a processor busy: on a busy computer, that takes longer. */
  readonly mostMs: number
  readonly side?: number
  readonly quality?: number
}

/** What it answers, and once when it is ready. A picture follows, if it has drawn one. */
export interface Answer {
  readonly bytes: number
  /** Of the whole file, upright. */
  readonly width: number
  readonly height: number
}

export const WORDS_BYTES = 256

/** Padded, so that whoever reads knows where the picture begins. */
export const wordsOf = (words: Request | Answer): Buffer =>
  Buffer.from(JSON.stringify(words).padEnd(WORDS_BYTES))
