import {
  type NetworkOptions,
  type PhoneAccount,
  type ServiceNetwork,
  startServiceNetwork,
} from '@quorl/dev-network'
import { expect, onTestFinished, vi } from 'vitest'
import type { ChatThreadHandle, ThreadCommand } from '../../src/bridge/chat/index.ts'
import { DEADLINE, type Desk, startDesk } from './desk.ts'
import { createMachine } from './machine.ts'
import type { DesktopPorts } from './windowless.ts'

export const eventually = <T>(check: () => T | Promise<T>) => vi.waitFor(check, DEADLINE)

/** Its clock is that of the programs, also after `skipTime`. A test may close it early. */
export async function openNetwork({ distance }: NetworkOptions = {}): Promise<ServiceNetwork> {
  const net = await startServiceNetwork({ distance, now: () => Date.now() })
  let closing: Promise<void> | undefined
  function close(): Promise<void> {
    closing ??= net.close()
    return closing
  }
  onTestFinished(close)
  return { ...net, close }
}

/** Moves the calendar on as a machine's sleep does: no timer runs any earlier for it. */
export function skipTime(ms: number): void {
  const { now } = Date
  Date.now = () => now() + ms
  onTestFinished(() => {
    Date.now = now
  })
}

export async function listOf({ conversations }: Desk) {
  const answer = await conversations.getSnapshot()
  const list = answer.ok ? answer.value.data.conversations : undefined
  if (list?.status !== 'ready') throw new Error('there is no list')
  return list.value
}

/** What the list shows of the only conversation. */
export async function entryOf(desk: Desk) {
  const [entry] = await listOf(desk)
  if (entry) return entry
  throw new Error('there is no conversation')
}

export const connected = (desk: Desk) =>
  eventually(() => expect(desk.data().connection()).toBe('connected'))

async function signIn(desk: Desk, phone: PhoneAccount) {
  await desk.enroll(phone)
  await connected(desk)
  return { desk, phone, did: phone.did }
}

export async function signedIn(
  net: ServiceNetwork,
  phone = net.phone.createAccount(),
  desktop?: Partial<DesktopPorts>,
) {
  return signIn(await startDesk(net, undefined, desktop), phone)
}

/**
 * Several people, each at a program of their own. All programs are open before the first signs in:
 * the core environment of the process is gone for a moment while the one that opened last does.
 */
export async function allSignedIn(
  net: ServiceNetwork,
  count: number,
  desktop?: Partial<DesktopPorts>,
) {
  const desks: Desk[] = []
  for (let at = 0; at < count; at++) desks.push(await startDesk(net, undefined, desktop))
  const people: Awaited<ReturnType<typeof signIn>>[] = []
  for (const desk of desks) people.push(await signIn(desk, net.phone.createAccount()))
  return people
}

let requests = 0

/** An open chat, as the page drives it. */
function drive(desk: Desk, thread: ChatThreadHandle) {
  const { conversationId } = thread.scope

  const run = (command: ThreadCommand, requestId = `request ${requests++}`) =>
    thread.execute({ requestId, command })

  async function view() {
    const answer = await thread.getSnapshot()
    if (!answer.ok) throw new Error(answer.error.code)
    return answer.value.data
  }

  async function rows() {
    const { messages } = await view()
    return messages.status === 'ready' ? messages.value : []
  }

  const lines = async () =>
    (await rows()).map(({ body, fromMe, status }) => [
      fromMe ? 'me' : 'peer',
      body.kind === 'text' ? body.text : body.kind,
      status,
    ])

  return {
    conversationId,
    thread,
    run,
    view,
    rows,
    lines,
    /** What the messages are called on all devices. */
    ids: async () => (await rows()).map(({ id }) => desk.data().messageNames.idOf(id)),
    texts: async () => (await lines()).map(([, text]) => text),
    statuses: async () => (await rows()).map(({ status }) => status),

    /** The page says that this is the conversation on the screen. */
    look: () => desk.messages.setVisibleConversation(conversationId, desk.session()),

    async write(text: string) {
      await run({ action: 'set-text', text })
      return run({ action: 'submit-composer' })
    },

    /** To everybody whom the dialog offers at first. */
    async forward(messageId: string) {
      await run({ action: 'begin-forward', messageIds: [messageId] })
      const targets = await thread.targets({ source: 'recent', query: '', cursor: null })
      const targetIds = targets.ok ? targets.value.items.map(({ id }) => id) : []
      return run({ action: 'submit-forward', targetIds })
    },
  }
}

export type Chat = ReturnType<typeof drive>

export const openChat = async (desk: Desk, conversationId: string): Promise<Chat> =>
  drive(desk, await desk.open(conversationId))

export const chatWith = (desk: Desk, peerDid: string): Promise<Chat> =>
  openChat(desk, desk.core().messages.addConversation(peerDid))

export async function openOnly(desk: Desk): Promise<Chat> {
  const { id } = await eventually(() => entryOf(desk))
  return openChat(desk, id)
}

export interface Person {
  readonly desk: Desk
  readonly phone: PhoneAccount
  readonly did: string
  readonly chat: Chat
}

/** Alice has said hello to Bob, and knows that it has arrived. He has not looked at it yet. */
export async function aliceAndBob(desktop?: Partial<DesktopPorts>) {
  const net = await openNetwork()
  const [first, second] = await allSignedIn(net, 2, desktop)
  const alice: Person = { ...first, chat: await chatWith(first.desk, second.did) }
  await alice.chat.write('hello')
  const bob: Person = { ...second, chat: await openOnly(second.desk) }
  await eventually(async () => expect(await alice.chat.statuses()).toEqual(['delivered']))
  return { net, alice, bob }
}

/** An account that the network does not know: what is written to it never leaves. */
export const peerOf = (digit: string): string => `did:vq:${digit.repeat(32)}`

/** Puts a message on the timeline as the engine would, and answers its id. */
export function receive(desk: Desk, peerDid: string, seq: number, text = `text ${seq}`): string {
  const dev = peerDid.slice(-32)
  const ts = 1_700_000_000_000 + seq
  const id = `${dev}:${seq}`
  const order = { l: ts, c: 0, dev, seq }
  desk.core().messages.appendIncomingMessage(peerDid, { id, text, ts, order })
  return id
}

/** One program in a chat with somebody whose messages the test makes up. */
export async function alone(received = 1) {
  const net = await openNetwork()
  const { desk } = await signedIn(net)
  const peer = peerOf('b')
  const ids = Array.from({ length: received }, (_, index) => receive(desk, peer, index + 1))
  return { net, desk, peer, ids, chat: await chatWith(desk, peer) }
}

export async function restart(net: ServiceNetwork, desk: Desk): Promise<Desk> {
  await desk.stop()
  const again = await startDesk(net, createMachine(desk))
  await again.data().ready
  return again
}

export const refused = (code: string) => ({ ok: false, error: { code } })
