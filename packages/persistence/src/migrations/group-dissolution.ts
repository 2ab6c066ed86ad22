import type { Migration } from './step.ts'

/** A group is either one of the account's or remembered as dissolved, never both. */
export const groupDissolution: Migration = {
  version: 20,
  sql: `
    CREATE TABLE IF NOT EXISTS local_group_dissolution (group_id TEXT PRIMARY KEY);
    CREATE TRIGGER IF NOT EXISTS group_dissolution_remove_membership
    AFTER INSERT ON local_group_dissolution BEGIN
      DELETE FROM my_group_ref WHERE group_id = new.group_id;
    END;
    CREATE TRIGGER IF NOT EXISTS group_membership_clear_dissolution
    AFTER INSERT ON my_group_ref BEGIN
      DELETE FROM local_group_dissolution WHERE group_id = new.group_id;
    END;
  `,
}
