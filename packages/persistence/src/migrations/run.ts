import type { DesktopDatabase } from '../database/index.ts'
import { LOOKUP_INDEXES } from './lookup-indexes.ts'
import type { Migration, MigrationContext } from './step.ts'
import { MAX_MIGRATION_VERSION, MIGRATIONS } from './steps.ts'

async function versionOf(db: DesktopDatabase): Promise<number> {
  const row = await db.getFirstAsync<{ user_version: number }>('PRAGMA user_version')
  return row?.user_version ?? 0
}

/** Where a step fails, those before it stay and the next run begins with it. */
export async function runSteps(
  db: DesktopDatabase,
  context: MigrationContext,
  steps: readonly Migration[],
): Promise<void> {
  const reached = await versionOf(db)
  for (const { version, sql, run } of steps.filter((step) => step.version > reached)) {
    await db.withTransactionAsync(async () => {
      if (sql) await db.execAsync(sql)
      await run?.(db, context)
      // In the same transaction: a stop between the two would make the step fail at every start.
      await db.execAsync(`PRAGMA user_version = ${version}`)
    })
  }
}

export async function runMigrations(db: DesktopDatabase, context: MigrationContext): Promise<void> {
  const version = await versionOf(db)
  if (version > MAX_MIGRATION_VERSION) {
    console.warn(
      `[db] version ${version} is newer than ${MAX_MIGRATION_VERSION}, the highest known here:`,
      'every migration is skipped, and tables may be missing',
    )
    return
  }
  await runSteps(db, context, MIGRATIONS)
  await db.execAsync(LOOKUP_INDEXES)
}
