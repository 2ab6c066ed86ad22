import type { Migration } from './step.ts'

/** Some databases got the column from a build that numbered its steps otherwise. */
export const memberMute: Migration = {
  version: 18,
  async run(db) {
    const columns = await db.getAllAsync<{ name: string }>('PRAGMA table_info(group_member)')
    if (columns.some(({ name }) => name === 'mute_until')) return
    await db.execAsync('ALTER TABLE group_member ADD COLUMN mute_until INTEGER NOT NULL DEFAULT 0')
  },
}
