import type { DesktopDatabase } from '../database/index.ts'

export interface MigrationContext {
  /** The words a person wrote, out of a stored message text. */
  searchableText(text: string): string
}

/**
 * A version number is given out once, also across branches and builds: the next step takes one
 * above every number that any build has ever written.
 */
export interface Migration {
  version: number
  sql?: string
  run?(db: DesktopDatabase, context: MigrationContext): Promise<void>
}
