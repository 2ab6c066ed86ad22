/*
 * Describes an invitation with its inviter, its invitees and three times, all 64-bit integers and
 * therefore `bigint` in memory.
 */
import { DeviceIdentity } from './device-identity.ts'
import { repeated, single } from './fields.ts'
import { bytes, int64, nested, text } from './kinds.ts'
import { type MessageOf, messageType } from './message.ts'

/** From when until when a call's invitation holds. */
export type InviteWindow = MessageOf<typeof InviteWindow>
/**
 * Each invitee is written under a tag of its own, so an empty list leaves no trace.
 */
export const InviteWindow = messageType({
  inviteId: single(1, bytes),
  inviter: single(2, nested(DeviceIdentity)),
  inviteeDids: repeated(3, text),
  startedAtMs: single(4, int64),
  deadlineMs: single(5, int64),
  acceptUntilMs: single(6, int64),
})
