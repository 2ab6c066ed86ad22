import { didText, fromHex, hex, sha256 } from './bytes.ts'

/** Under which a one-to-one conversation is kept: the same from both sides. */
export const sessionAddress = (a: Uint8Array, b: Uint8Array): Buffer =>
  sha256(...[a, b].sort(Buffer.compare))

export const groupAddress = (groupId: Uint8Array): Buffer => sha256(Buffer.from('group'), groupId)

/** Where an account (16 bytes) or a group (32) gets its messages. */
export const inboxTopic = (address: Uint8Array): string => `/im/1/0x${hex(address)}/proto`

/** The account of an inbox topic; groups and pairing channels have none. */
export function accountOf(topic: string): string | undefined {
  const [, did] = /^\/im\/1\/0x([0-9a-f]{32})\/proto$/.exec(topic) ?? []
  return did && didText(fromHex(did))
}

/** The address of a group's topic, in hex. */
export const groupOf = (topic: string): string | undefined =>
  /^\/im\/1\/0x([0-9a-f]{64})\/proto$/.exec(topic)?.[1]
