import type { DesktopDatabase, DesktopSqlDriver } from '@quorl/persistence/database'

/** Also tells of whatever fails in the databases that it opens, or while it opens them. */
export function observed(
  driver: DesktopSqlDriver,
  failed: (error: unknown) => void,
): DesktopSqlDriver {
  const telling =
    <Args extends unknown[], T>(work: (...args: Args) => Promise<T>) =>
    async (...args: Args): Promise<T> => {
      try {
        return await work(...args)
      } catch (error) {
        failed(error)
        throw error
      }
    }

  return {
    ...driver,
    open: telling(async (name) => {
      const db = await driver.open(name)
      return {
        ...db,
        execAsync: telling(db.execAsync),
        runAsync: telling(db.runAsync),
        withTransactionAsync: telling(db.withTransactionAsync),
      } satisfies DesktopDatabase
    }),
  }
}
