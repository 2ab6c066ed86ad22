/*
 * Collects the steps into the one list that runSteps works through. It filters the list by version
 * but does not sort it, so the order here is the order of execution. Later steps build on earlier
 * ones: step 15 alters the table that step 12 creates, and step 8 drops the triggers that step 3
 * made.
 */
import { anonymousSender } from './anonymous-sender.ts'
import { avatarDisplay } from './avatar-display.ts'
import { conversationPreferences } from './conversation-preferences.ts'
import { firstTables } from './first-tables.ts'
import { groupDissolution } from './group-dissolution.ts'
import { lastRead } from './last-read.ts'
import { memberMute } from './member-mute.ts'
import { messageOrder } from './message-order.ts'
import { messagePayload } from './message-payload.ts'
import { messageReactions } from './message-reactions.ts'
import { messageTranslation } from './message-translation.ts'
import { outboxSentSeq } from './outbox-sent-seq.ts'
import { pendingInbound } from './pending-inbound.ts'
import { pendingPlaintext } from './pending-plaintext.ts'
import { privacyKind } from './privacy-kind.ts'
import { receiptExclusions } from './receipt-exclusions.ts'
import { remarkTime } from './remark-time.ts'
import { searchIndex } from './search-index.ts'
import { searchableText } from './searchable-text.ts'
import type { Migration } from './step.ts'

/** In rising order. Another build once gave out version 11. */
export const MIGRATIONS: readonly Migration[] = [
  firstTables,
  messageOrder,
  searchIndex,
  messageReactions,
  conversationPreferences,
  lastRead,
  messagePayload,
  searchableText,
  remarkTime,
  anonymousSender,
  pendingInbound,
  messageTranslation,
  outboxSentSeq,
  pendingPlaintext,
  receiptExclusions,
  avatarDisplay,
  memberMute,
  privacyKind,
  groupDissolution,
]

/**
 * Taken from the list, so a new step raises it by itself. It is 20 now, and runMigrations leaves
 * any database above it untouched.
 */
export const MAX_MIGRATION_VERSION = Math.max(...MIGRATIONS.map(({ version }) => version))
