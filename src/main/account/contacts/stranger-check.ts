import { sleep } from '@quorl/app-core/lib'

/** Strangers can write as much as they like; the store is asked no more often for it. */
const PAUSE_MS = 3000

export interface StrangerCheckPorts {
  /** Whether their messages would be refused as things are known here. */
  isStranger(did: string): boolean
  /** Brings the contacts in line with the store, or fails. */
  restore(): Promise<void>
}

/**
 * Another device may have added somebody a moment ago, and its notice still be on the way. Completes
 * when a read that began later has told; many who write at once share it.
 */
export function createStrangerCheck({ isStranger, restore }: StrangerCheckPorts) {
  let last: Promise<unknown> = Promise.resolve()
  let pause = last
  /** As long as it has not begun. */
  let next: Promise<void> | undefined

  async function restoreAnew(): Promise<void> {
    await pause
    next = undefined
    const read = restore()
    last = Promise.allSettled([read])
    pause = last.then(() => sleep(PAUSE_MS))
    await read
  }

  return async function confirmStranger(did: string): Promise<void> {
    if (isStranger(did)) await last
    if (!isStranger(did)) return
    next ??= restoreAnew()
    await next
  }
}
