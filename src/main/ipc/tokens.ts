import { createHmac, randomBytes } from 'node:crypto'
import type { Page } from '../../bridge/index.ts'
import { DesktopSessionError } from '../desktop/session-error.ts'

export type Tokens = ReturnType<typeof createTokens>

/**
 * Names things to the page by texts that tell it nothing, and that it cannot make itself. The same
 * parts give the same token, but those of another flow never do.
 */
export function createTokens() {
  const secret = randomBytes(32)

  return (...parts: readonly (string | number | null)[]): string =>
    createHmac('sha256', secret).update(JSON.stringify(parts)).digest('hex')
}

/** The tokens of one kind of id, each made once, which can be turned back while the id is kept. */
export function createTokenTable(tokens: Tokens, kind: string) {
  const tokenById = new Map<string, string>()
  const idByToken = new Map<string, string>()

  return {
    tokenOf(id: string): string {
      const known = tokenById.get(id)
      if (known !== undefined) return known
      const token = tokens(kind, id)
      tokenById.set(id, token)
      idByToken.set(token, id)
      return token
    },

    idOf: (token: string): string | undefined => idByToken.get(token),

    /** Forgets the others. One that comes back has the same token again. */
    keepOnly(ids: ReadonlySet<string>): void {
      for (const [id, token] of tokenById) {
        if (ids.has(id)) continue
        tokenById.delete(id)
        idByToken.delete(token)
      }
    },
  }
}

export interface PageOptions<T> {
  /** Null for the first page. */
  readonly cursor: string | null
  readonly size: number
  /** A token of the list, of what it was searched for, and of the row that the page ends with. */
  cursorAfter(row: T): string
}

/** The rows after the cursor's own. A cursor whose row is no longer there is refused. */
export function pageOf<T>(rows: readonly T[], options: PageOptions<T>): Page<T> {
  const { cursor, size, cursorAfter } = options
  const start = cursor === null ? 0 : rows.findIndex((row) => cursorAfter(row) === cursor) + 1
  if (cursor !== null && start === 0) throw new DesktopSessionError('ERR_CURSOR_INVALID')
  const items = rows.slice(start, start + size)
  const last = items.at(-1)
  const isMore = last !== undefined && start + size < rows.length
  return { items, nextCursor: isMore ? cursorAfter(last) : null }
}
