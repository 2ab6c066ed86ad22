import type { Migration } from './step.ts'

/**
 * The index over one column of `message`, kept in step by triggers. It stores no text of its own:
 * to forget a row it must be told the text exactly as it was indexed.
 */
export const searchIndexOver = (column: 'body' | 'search_text'): string => `
  CREATE VIRTUAL TABLE message_fts USING fts5(
    ${column}, content = 'message', content_rowid = 'rowid', tokenize = 'trigram'
  );
  CREATE TRIGGER message_ai AFTER INSERT ON message BEGIN
    INSERT INTO message_fts(rowid, ${column}) VALUES (new.rowid, new.${column});
  END;
  CREATE TRIGGER message_ad AFTER DELETE ON message BEGIN
    INSERT INTO message_fts(message_fts, rowid, ${column})
    VALUES ('delete', old.rowid, old.${column});
  END;
  CREATE TRIGGER message_au AFTER UPDATE ON message BEGIN
    INSERT INTO message_fts(message_fts, rowid, ${column})
    VALUES ('delete', old.rowid, old.${column});
    INSERT INTO message_fts(rowid, ${column}) VALUES (new.rowid, new.${column});
  END;
  INSERT INTO message_fts(message_fts) VALUES ('rebuild');
`

/** Chinese text has no blanks between words: only parts of words can be looked for. */
export const searchIndex: Migration = {
  version: 3,
  sql: `DROP TABLE message_fts; ${searchIndexOver('body')}`,
}
