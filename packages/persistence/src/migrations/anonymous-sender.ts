import type { Migration } from './step.ts'

/** Members of a privacy group are known by a signing key and a pseudonym, never by an account. */
export const anonymousSender: Migration = {
  version: 10,
  sql: `
    ALTER TABLE message ADD COLUMN sender_sign_pub TEXT;
    ALTER TABLE message ADD COLUMN pseudonym TEXT;
  `,
}
