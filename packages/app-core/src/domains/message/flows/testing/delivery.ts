import { vi } from 'vitest'
import { ALICE, BOB } from '../../testing/account.ts'
import { MessageState } from '../../timeline/index.ts'
import type { DeliveryPorts, TextSender } from '../delivery.ts'

export const CONVERSATION = 'c1'

/** Alice's empty conversation with Bob, with the test in place of the engine and the queue. */
export function deliveryBy(sender: TextSender) {
  // Kept in an object, so that a test that sets `clock.now` moves the state's time too.
  const clock = { now: 1000 }
  const state = new MessageState({ serverTimeNow: () => clock.now })
  state.ownerDid = ALICE
  state.conversations = [{ id: CONVERSATION, did: BOB, messages: [], unread: 0 }]
  const outbox = {
    enqueue() {},
    turnOf: () => undefined,
    done: vi.fn(),
    rememberSeq: async () => {},
    fail: vi.fn(async () => {}),
  }
  const ports = {
    outbox,
    writeMessage() {},
    renameMessage: async () => {},
    deleteMessage() {},
    sender: () => sender,
    groupSender: () => null,
    isBeingDeleted: () => false,
  } satisfies DeliveryPorts
  // `rows` takes a new snapshot at each call.
  return { clock, state, outbox, ports, rows: () => state.snapshot()[0].messages }
}
