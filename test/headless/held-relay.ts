import type { OutboxItem } from '@quorl/app-core/domains/message/chat/outbox'
import { decodeReceipt, type ReceiptMark } from '@quorl/app-core/domains/message/chat/receipts'
import { createServerClock } from '@quorl/app-core/gateways'
import { bytesToHex, didKey } from '@quorl/app-core/lib'
import { decodeMessage, MSG_TYPE } from '@quorl/app-core/lib/proto'
import { startServiceNetwork } from '@quorl/dev-network'
import { expect, onTestFinished } from 'vitest'
import { phoneOf } from '../../packages/app-core/src/domains/message/chat/send/testing/installation.ts'
import type { Life } from '../../packages/app-core/src/storage/testing/life.ts'
import { createWakuTransport } from '../../packages/platform-desktop/src/waku/transport.ts'
import { eventually } from './conversation.ts'
import { startDesk } from './desk.ts'
import { createDisk, createMachine } from './machine.ts'

/** Where the clock stands until the test moves it. */
export const START = 1_700_000_000_000

/** Bob's device that writes, unless a test says which. */
export const BOBS_DEVICE = 'b0'.repeat(16)

/** What Bob writes, a moment after the start for each number. */
export const fromBob = (
  seq: number,
  text = `text ${seq}`,
  ts = START + seq,
  device = BOBS_DEVICE,
) => ({
  id: `${device}:${seq}`,
  ref: `ref${seq}`,
  text,
  ts,
  order: { l: ts, c: 0, dev: device, seq },
})

/** A text on its way, which arrives or not as the test says. */
export interface Attempt {
  readonly text: string
  /** Its number among all that the device has sent. */
  readonly seq: number
  ack(): void
  fail(reason: string): void
}

/** What is no text passes at once. */
interface Heard {
  readonly type: number | undefined
  readonly body: Uint8Array
}

type Open = (payload: Uint8Array) => Uint8Array

/** Brings nothing, and holds each text until the test decides. */
function createHeldRelay(open: Open) {
  const attempts: Attempt[] = []
  const heard: Heard[] = []
  const done = async () => {}

  async function publish(_: string, payload: Uint8Array): Promise<void> {
    const { messageType: type, messageId } = decodeMessage(payload)
    const body = open(payload)
    if (type !== MSG_TYPE.HELLO && type !== MSG_TYPE.MESSAGE) return void heard.push({ type, body })
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    attempts.push({
      text: new TextDecoder().decode(body),
      seq: messageId?.senderSeq ?? -1,
      ack: resolve,
      fail: (reason) => reject(new Error(reason)),
    })
    return promise
  }

  const connection = { start: done, stop: done, subscribe: done, unsubscribe: done, publish }
  return { attempts, heard, createWaku: () => createWakuTransport(() => connection) }
}

type Scene = Awaited<ReturnType<typeof createScene>>

/** Alice has nobody but this program; the phones of the others open what she sends. */
async function createScene() {
  const clock = { now: START }
  const net = await startServiceNetwork({ now: () => clock.now })
  onTestFinished(net.close)
  const [alice, bob, carol] = [0, 1, 2].map(() => net.phone.createAccount())
  const phones = new Map([bob, carol].map((peer) => [didKey(peer.did), phoneOf(peer, alice)]))

  function open(payload: Uint8Array): Uint8Array {
    const phone = phones.get(bytesToHex(decodeMessage(payload).receiver))
    if (!phone) throw new Error('a message to nobody')
    return phone.open(payload)
  }
  return { net, clock, alice, bob: bob.did, carol: carol.did, open, disk: createDisk() }
}

interface Run {
  /** Messages begin to pass once this has settled. */
  readonly firstScreen?: Promise<void>
  readonly life?: Life
}

async function run(scene: Scene, { firstScreen, life }: Run = {}) {
  const { net, clock, alice, bob, carol, disk } = scene
  const { attempts, heard, createWaku } = createHeldRelay(scene.open)
  const time = { ...createServerClock(), serverTimeNow: () => clock.now }
  const machine = createMachine({ disk, clock: time, life })
  const ports = { ...machine.ports, network: { ...machine.ports.network, createWaku } }
  const desk = await startDesk(net, { ...machine, ports }, { firstScreen })
  if (desk.account() === null) await desk.enroll(alice)
  const data = desk.data()
  await data.ready
  const { messages } = desk.core()

  const convId = messages.addConversation(bob)
  const conversation = () => messages.getConversation(convId)
  const rows = () => conversation()?.messages ?? []

  async function attempt(index: number): Promise<Attempt> {
    await eventually(async () => expect(attempts.length).toBeGreaterThan(index))
    return attempts[index]
  }

  return {
    ...messages,
    scene,
    desk,
    net,
    clock,
    did: alice.did,
    bob,
    carol,
    data,
    deviceId: data.deviceId,
    window: desk.window,
    stop: desk.stop,
    kill: machine.kill,

    convId,
    conversation,
    rows,
    lines: () => rows().map(({ id, text, status }) => [id, text, status]),

    attempt,
    /** The texts as they went out, again and again. */
    tried: () => attempts.map(({ text }) => text),
    heard: (type: number) => heard.filter((each) => each.type === type).map(({ body }) => body),

    connected: () => eventually(async () => expect(data.connection()).toBe('connected')),

    /** The texts that wait, in their order. */
    async queue(): Promise<OutboxItem[]> {
      const db = data.database.getAccountDb()
      return db ? data.outboxRows.dueOutbox(db, Number.MAX_SAFE_INTEGER) : []
    },

    /** A text that has left. Answers its number. */
    async sent(text = 'hello'): Promise<number> {
      messages.sendMessage(convId, text)
      const { seq, ack } = await attempt(attempts.length)
      ack()
      await eventually(async () =>
        expect(rows().find(({ sentSeq }) => sentSeq === seq)?.status).toBe('sent'),
      )
      return seq
    },
  }
}

/** What a receipt says, as the phone reads it. */
export const marksIn = (receipt: Uint8Array): ReceiptMark[] => decodeReceipt(receipt).marks

export type HeldChat = Awaited<ReturnType<typeof run>>

/**
 * Alice's program in a chat with Bob. The test writes for him, sees what his phone hears of her, and
 * holds each of her texts in the air.
 */
export async function heldChat(options?: Run): Promise<HeldChat> {
  const chat = await run(await createScene(), options)
  await chat.connected()
  return chat
}

/** Her program starts again, on the same disk. */
export async function restart({ scene, stop }: HeldChat, options?: Run): Promise<HeldChat> {
  await stop()
  const chat = await run(scene, options)
  if (!options?.firstScreen) await chat.connected()
  return chat
}
