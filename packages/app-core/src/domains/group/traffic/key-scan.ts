import type { PullIndex } from '../../../gateways/index.ts'
import { asList, asRecord } from '../../../lib/index.ts'

/**
 * What became of one message. Some have to be read again: those whose key is missing, by their epoch,
 * and those that nobody could judge.
 */
export type PageItemStatus =
  | 'done'
  /** It brought a key that was missing. */
  | 'key'
  | 'unanswered'
  | { readonly heldEpoch: number }

/** How far the pull has looked ahead of its cursor, which stays before what has to be read again. */
export interface KeyScan {
  /** The cursor that it belongs to; none for the beginning. */
  readonly anchor?: PullIndex
  readonly next: PullIndex
  /** The epochs that are missing; absent where everything has to be read again. */
  readonly held?: readonly number[]
}

export function parseKeyScan(stored: unknown): KeyScan | undefined {
  const { anchor, next, held } = asRecord(stored)
  if (!next) return
  const epochs = asList(held).filter((epoch) => typeof epoch === 'number')
  return {
    ...(anchor ? { anchor: asRecord(anchor) } : {}),
    next: asRecord(next),
    ...(held ? { held: epochs } : {}),
  }
}

export interface ScanPage<Message> {
  readonly messages: readonly Message[]
  readonly next?: PullIndex
  readonly end: boolean
}

interface OpenPage<Message> {
  process(message: Message): Promise<PageItemStatus>
  close(): void
}

export interface ScanPorts<Message> {
  readonly cursor?: PullIndex
  readonly scan?: KeyScan
  pull(cursor: PullIndex | undefined): Promise<ScanPage<Message>>
  openPage(messages: readonly Message[]): Promise<OpenPage<Message>>
  /** Whether one of these epochs need not be waited for any more. */
  revisit(held: readonly number[]): Promise<boolean>
  /** Completes when all that was shown is on the disk, and fails while it cannot be. */
  settle(): Promise<void>
  commit(cursor: PullIndex): Promise<void>
  saveScan(scan: KeyScan | undefined): Promise<void>
}

const MAX_HELD = 16

const isSamePlace = (a: PullIndex | undefined, b: PullIndex | undefined): boolean =>
  JSON.stringify(a) === JSON.stringify(b)

export interface ScanResult {
  /** Some messages could not be judged: they are to be read again before long. */
  readonly isUnanswered: boolean
  /** Some wait for a key. */
  readonly isHeld: boolean
  /** A key has come that may open what was passed. */
  readonly isReadable: boolean
}

/**
 * Reads a group's messages up to the end. Those behind a message that waits for its key are shown at
 * once; the cursor stays before it.
 */
export async function pullGroupPages<Message>(ports: ScanPorts<Message>): Promise<ScanResult> {
  const { pull } = ports
  let committed = ports.cursor
  let position = committed
  let held = new Set<number>()
  let isBlocked = false
  /** The next pull begins at the cursor, whatever keys it finds. */
  let rescans = false
  let isUnanswered = false
  let hasReplayed = false
  let isReadable = false
  let ahead: Promise<ScanPage<Message>> | undefined

  const { scan } = ports
  if (scan?.held?.length && isSamePlace(scan.anchor, committed)) {
    if (!(await ports.revisit(scan.held))) {
      position = scan.next
      isBlocked = true
      held = new Set(scan.held)
    }
  }

  for (;;) {
    const { messages, next, end } = await (ahead ?? pull(position))
    const isLast = end || !next || isSamePlace(next, position)
    ahead = isLast ? undefined : pull(next)
    ahead?.catch(() => {}) // it counts when the page is used

    let hasNewKey = false
    const page = await ports.openPage(messages)
    try {
      for (const message of messages) {
        const status = await page.process(message)
        if (status === 'key') hasNewKey = true
        if (status === 'done' || status === 'key') continue
        isBlocked = true
        if (status === 'unanswered') {
          rescans = isUnanswered = true
        } else if (held.size < MAX_HELD || held.has(status.heldEpoch)) {
          held.add(status.heldEpoch)
        } else {
          rescans = true
        }
      }
    } finally {
      page.close()
    }

    if (isBlocked && hasNewKey) {
      if (!hasReplayed) {
        await ports.saveScan(undefined)
        position = committed
        held = new Set()
        isBlocked = rescans = isUnanswered = false
        hasReplayed = true
        ahead = undefined
        continue
      }
      isReadable = true
    }
    await ports.settle()
    if (!isBlocked) {
      if (next) {
        await ports.commit(next)
        committed = next
      }
      await ports.saveScan(undefined)
    } else if (next) {
      const anchor = committed && { anchor: committed }
      await ports.saveScan({ ...anchor, next, ...(!rescans && { held: [...held] }) })
    }
    if (isLast) return { isUnanswered, isHeld: held.size > 0, isReadable }
    position = next
  }
}
