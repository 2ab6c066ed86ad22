import type { Migration } from './step.ts'

/**
 * Privacy groups that were stored as ordinary ones are told by their messages: the sender is a
 * 32-byte signing key, where an ordinary id begins with a 16-byte device id.
 */
export const privacyKind: Migration = {
  version: 19,
  sql: `
    UPDATE conversation SET kind = 'privacy'
    WHERE kind = 'group' AND group_id IS NOT NULL AND EXISTS (
      SELECT 1 FROM message
      WHERE conv_id = conversation.id AND (
        (length(sender_sign_pub) = 64 AND sender_sign_pub NOT GLOB '*[^0-9a-fA-F]*')
        OR (
          from_me = 1
          AND substr(id, 1, 64) NOT GLOB '*[^0-9a-fA-F]*'
          AND substr(id, 65, 1) = ':'
          AND substr(id, 66) GLOB '[1-9]*'
          AND substr(id, 66) NOT GLOB '*[^0-9]*'
        )
      )
    );
  `,
}
