/*
 * Pairs a textual `did` with the raw bytes of a `deviceId`, for nesting in other messages.
 */
import { single } from './fields.ts'
import { bytes, text } from './kinds.ts'
import { type MessageOf, messageType } from './message.ts'

export type DeviceIdentity = MessageOf<typeof DeviceIdentity>
export const DeviceIdentity = messageType({ did: single(1, text), deviceId: single(2, bytes) })
