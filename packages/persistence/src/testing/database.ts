/*
 * Opens real encrypted databases in temporary directories for tests and brings them to a chosen
 * version or to the current one. Both ways start from the same unlocked connection, and everything
 * opened is cleaned up when the test finishes, so these functions must be called inside a running
 * test.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { onTestFinished } from 'vitest'
import type { DbWrite, DesktopDatabase } from '../database/index.ts'
import { MIGRATIONS, runMigrations } from '../migrations/index.ts'
import { runSteps } from '../migrations/run.ts'

export function temporaryDirectory(): string {
  const directory = mkdtempSync(join(tmpdir(), 'quorl-database-'))
  onTestFinished(() => rmSync(directory, { recursive: true, force: true }))
  return directory
}

async function unlocked(): Promise<DesktopDatabase> {
  const db = await createDesktopSqlDriver({ directory: temporaryDirectory() }).open('test.db')
  // Vitest runs these hooks in reverse order, so the database closes before its directory is
  // removed.
  onTestFinished(() => db.closeAsync())
  // The key comes first, as nothing can be read without it.
  await db.execAsync(`PRAGMA key = "x'${'5a'.repeat(32)}'"`)
  await db.execAsync('PRAGMA foreign_keys = ON; PRAGMA synchronous = OFF')
  return db
}

/** Stands for the rules of message texts, which are not this package's own. */
export const context = { searchableText: (text: string) => text.replace(/^media:\S+ /, '') }

export async function databaseAt(version: number): Promise<DesktopDatabase> {
  const db = await unlocked()
  const steps = MIGRATIONS.filter((step) => step.version <= version)
  // Not runMigrations: its lookup indexes need columns such as payload, which early versions lack.
  await runSteps(db, context, steps)
  return db
}

export async function currentDatabase(): Promise<DesktopDatabase> {
  const db = await unlocked()
  await runMigrations(db, context)
  return db
}

/** Runs every job at once: these tests look at the rows, not at the queue. */
export const dbWrite: DbWrite = (task) => task()
