/*
 * Keeps dropped paths in one map for all windows, under a random id that `add` returns and `take`
 * trades back for the paths, if the same document asks in time.
 */
import { randomUUID } from 'node:crypto'
import { FilePlatformError } from '@quorl/platform-desktop/files'
import type { ChatFileScope, FileGrants } from './grants.ts'

interface DropTicket {
  readonly scope: ChatFileScope
  readonly paths: readonly string[]
  readonly expires: number
}

export const MOST_PATHS = 256
const MOST_TICKETS = 64
const TICKET_MS = 30_000

/** What was dropped, until the page asks for it: once, and soon. */
export function createDropTickets(grants: Pick<FileGrants, 'assertSame'>) {
  const tickets = new Map<string, DropTicket>()

  return {
    add(scope: ChatFileScope, paths: readonly string[]): string {
      const now = Date.now()
      // Old tickets go before the count, or drops that nobody asked for would fill the 64 places.
      for (const [id, { expires }] of tickets) if (expires < now) tickets.delete(id)
      const isTooMuch = paths.length > MOST_PATHS || tickets.size >= MOST_TICKETS
      if (paths.length === 0 || isTooMuch) throw new FilePlatformError('ERR_BUSY')
      const id = randomUUID()
      tickets.set(id, { scope, paths, expires: now + TICKET_MS })
      return id
    },

    take(id: string, scope: ChatFileScope): readonly string[] {
      const ticket = tickets.get(id)
      // Expiry is tested here too, as only `add` sweeps.
      if (!ticket || ticket.expires < Date.now()) throw new FilePlatformError('ERR_FILE_GRANT')
      // Checked before the deletion, so that a wrong window's attempt leaves the ticket to its
      // owner.
      grants.assertSame(ticket.scope, scope)
      tickets.delete(id)
      return ticket.paths
    },

    removeWindow(windowId: number): void {
      for (const [id, { scope }] of tickets) if (scope.windowId === windowId) tickets.delete(id)
    },
    clear: (): void => tickets.clear(),
  }
}
