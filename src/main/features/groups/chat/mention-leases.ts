import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { MentionNames } from './mention-names.ts'

/**
 * The page holds one lease of those whom it can name. With the next lease, or its end, all keys end that
 * it gave, and the draft's own are given anew.
 */
export function createMentionLeases(create: () => MentionNames, notify: () => void) {
  let names = create()
  let lease: string | undefined

  function resetMentionKeys(): void {
    names.close()
    names = create()
    notify()
  }

  function assertHeld(given: string): void {
    if (given !== lease) throw new DesktopSessionError('ERR_STALE_SESSION')
  }

  return {
    names: (): MentionNames => names,

    open(): string {
      if (lease) resetMentionKeys()
      lease = crypto.randomUUID()
      return lease
    },

    /** Fails where the lease ends meanwhile. */
    async during<T>(given: string, ask: (names: MentionNames) => Promise<T>): Promise<T> {
      assertHeld(given)
      const answer = await ask(names)
      assertHeld(given)
      return answer
    },

    end(given: string): void {
      assertHeld(given)
      lease = undefined
      resetMentionKeys()
    },

    close: () => names.close(),
  }
}
