/*
 * Creates the schema that later versions build on: conversations with their messages and search
 * index, contacts, groups, sessions, outgoing items and sync cursors. Deleting a conversation
 * deletes its messages through the foreign key, which SQLite heeds only on connections that have
 * foreign_keys turned on, as opening an account does before it migrates.
 */
import type { Migration } from './step.ts'

/**
 * `message_fts` keeps the index but no copy of the texts: it fetches `body` from `message` by
 * rowid. SQLite does not keep the two in step by itself, so whatever changes a message's body must
 * change its index entry too. The text id is not the rowid, and a VACUUM may renumber rowids that
 * no INTEGER PRIMARY KEY fixes.
 */
export const firstTables: Migration = {
  version: 1,
  sql: `
    CREATE TABLE IF NOT EXISTS conversation (
      id TEXT PRIMARY KEY,
      kind TEXT NOT NULL,
      peer_did TEXT,
      group_id TEXT,
      title_cache TEXT,
      last_msg_id TEXT,
      last_preview TEXT,
      last_ts INTEGER,
      unread INTEGER NOT NULL DEFAULT 0,
      muted INTEGER NOT NULL DEFAULT 0,
      pinned INTEGER NOT NULL DEFAULT 0,
      updated_at INTEGER NOT NULL
    );

    CREATE TABLE IF NOT EXISTS message (
      id TEXT PRIMARY KEY,
      conv_id TEXT NOT NULL REFERENCES conversation(id) ON DELETE CASCADE,
      sender TEXT,
      from_me INTEGER NOT NULL DEFAULT 0,
      type TEXT NOT NULL DEFAULT 'text',
      body TEXT,
      status TEXT,
      key_epoch INTEGER,
      server_seq INTEGER,
      ts INTEGER NOT NULL,
      created_at INTEGER NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_msg_conv_ts ON message(conv_id, ts);
    CREATE INDEX IF NOT EXISTS idx_msg_conv_seq ON message(conv_id, server_seq);
    CREATE VIRTUAL TABLE IF NOT EXISTS message_fts USING fts5(
      body, content = 'message', content_rowid = 'rowid'
    );

    CREATE TABLE IF NOT EXISTS contact (
      peer_did TEXT PRIMARY KEY,
      state TEXT NOT NULL,
      remark TEXT,
      nickname TEXT,
      username TEXT,
      avatar_ref TEXT,
      prev_state TEXT,
      dirty INTEGER NOT NULL DEFAULT 0,
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL
    );

    CREATE TABLE IF NOT EXISTS my_group_ref (
      group_id TEXT PRIMARY KEY,
      role TEXT,
      joined_at INTEGER,
      muted INTEGER DEFAULT 0
    );
    CREATE TABLE IF NOT EXISTS group_member (
      group_id TEXT,
      member_ref TEXT,
      role TEXT,
      joined_epoch INTEGER,
      status TEXT,
      PRIMARY KEY (group_id, member_ref)
    );

    CREATE TABLE IF NOT EXISTS ratchet_session (
      peer_device_id TEXT PRIMARY KEY,
      blob BLOB NOT NULL,
      updated_at INTEGER
    );
    CREATE TABLE IF NOT EXISTS outbox (
      id TEXT PRIMARY KEY,
      conv_id TEXT,
      payload BLOB,
      retry INTEGER DEFAULT 0,
      next_at INTEGER,
      created_at INTEGER
    );
    CREATE TABLE IF NOT EXISTS sync_cursor (
      scope TEXT PRIMARY KEY,
      cursor TEXT,
      updated_at INTEGER
    );
  `,
}
