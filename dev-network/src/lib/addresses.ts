import { hex, sha256 } from './bytes.ts'

/** Under which a one-to-one conversation is kept: the same from both sides. */
export const sessionAddress = (a: Uint8Array, b: Uint8Array): Buffer =>
  sha256(...[a, b].sort(Buffer.compare))

export const groupAddress = (groupId: Uint8Array): Buffer => sha256(Buffer.from('group'), groupId)

/** Where an account (16 bytes) or a group (32) gets its messages. */
export const inboxTopic = (address: Uint8Array): string => `/im/1/0x${hex(address)}/proto`
