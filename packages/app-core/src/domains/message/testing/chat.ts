import { onTestFinished, vi } from 'vitest'
import { BOB } from './account.ts'
import { createMessenger, scriptedSender } from './messenger.ts'
import { temporaryInstallation } from './temporary.ts'

export const BOBS_DEVICE = 'b0'.repeat(16)

const messageOf = (device: string, seq: number, text: string, ts = 1000 + seq) => ({
  id: `${device}:${seq}`,
  text,
  ts,
  order: { l: ts, c: 0, dev: device, seq },
})

/** What Bob's device sends. */
export const fromBob = (seq: number, text = `text ${seq}`, ts?: number) => ({
  ...messageOf(BOBS_DEVICE, seq, text, ts),
  ref: `ref${seq}`,
})

/** What another device of Alice's has sent. */
export const fromAlice = (seq: number, text = `text ${seq}`, device = 'aa'.repeat(16)) => ({
  ...messageOf(device, seq, text),
  seq,
})

/** Alice's program in a chat with Bob, and a far side that waits for the test. */
export async function chat(installation = temporaryInstallation()) {
  const far = scriptedSender()
  const alice = createMessenger(installation.start(), far.sender)
  await alice.enter()
  onTestFinished(alice.leave)
  const convId = alice.addConversation(BOB)
  const lines = () => alice.rows(convId).map(({ id, text, status }) => [id, text, status])

  /** A text that has left under this number. */
  async function sent(seq: number): Promise<void> {
    alice.sendMessage(convId, `text ${seq}`)
    far.attempts.at(-1)?.ack(seq)
    await vi.waitUntil(() => alice.rows(convId).some(({ sentSeq }) => sentSeq === seq))
  }

  const conversation = () => alice.state.snapshot().find(({ id }) => id === convId)

  return { ...alice, ...far, convId, conversation, lines, sent, installation }
}
