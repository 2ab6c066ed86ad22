import { frameMedia } from '@quorl/app-core/domains/message'
import { type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { createChatClient } from '../../src/bridge/chat/chat-client.ts'
import { type ThreadSnapshot, unpackThread } from '../../src/bridge/chat/index.ts'
import { openTransport } from '../../src/bridge/clients/transport.ts'
import { createConversationsClient } from '../../src/bridge/conversations/client.ts'
import { type BenchRow, compare } from '../../tools/bench/compare.ts'
import { openMeasured } from './measured.ts'

const [MANY, FEW] = [1000, 10]
const MESSAGES = 200
const available = { available: true } as const

/** Of another one each, and none of them is on this device. */
function photo(index: number): string {
  const sha256 = index.toString(16).padStart(64, '0')
  const ref = { ck: `${'A'.repeat(43)}=`, nonce: 'A'.repeat(32), sha256, size: 100_000 }
  return frameMedia({ mediaType: 'image', mime: 'image/jpeg', w: 400, h: 300, ref, thumbnail: ref })
}

/** Somebody with that many chats, the first of which is open and begins with these messages. */
async function typist(net: ServiceNetwork, chats: number, texts: readonly string[] = []) {
  const program = await openMeasured(net)
  const { messages } = program.core()
  for (let seq = 1; seq <= chats; seq++) {
    const dev = seq.toString(16).padStart(32, '0')
    const ts = 1_700_000_000_000 + seq
    const order = { l: ts, c: 0, dev, seq }
    messages.appendIncomingMessage(`did:vq:${dev}`, { id: `${dev}:1`, text: 'hello', ts, order })
  }

  const [{ id: conversationId, did }] = messages.snapshot()
  for (const [index, text] of texts.entries()) {
    const dev = did.slice(-32)
    const [seq, ts] = [index + 2, 1_700_000_000_000 + index]
    const order = { l: ts, c: 0, dev, seq }
    messages.appendIncomingMessage(did, { id: `${dev}:${seq}`, text, ts, order })
  }
  const { account, generation } = program.owner.session()
  const session = { account: account ?? '', generation }
  const opened = await createChatClient(openTransport(program.host, 'chat'), available).open({
    session,
    conversationId,
  })
  if (!opened.ok) throw new Error(opened.error.code)
  let heard = (_: string) => {}
  await unpackThread<ThreadSnapshot>(opened.value).subscribe((change) => {
    if (change.kind === 'snapshot') heard(change.snapshot.data.composer.text)
  })
  await createConversationsClient(
    openTransport(program.host, 'conversations'),
    available,
  ).subscribe(() => {})
  let keys = 0

  return {
    async press(): Promise<void> {
      const text = `key ${++keys}`
      const { promise, resolve } = Promise.withResolvers<void>()
      heard = (composer) => {
        if (composer === text) resolve()
      }
      void opened.value.execute({ requestId: text, command: { action: 'set-text', text } })
      await promise
    },
    close: program.close,
  }
}

/** The list follows what the user writes, too. */
export default async function typing(): Promise<BenchRow[]> {
  const net = await startServiceNetwork()
  const [many, few] = [await typist(net, MANY), await typist(net, FEW)]
  const row = await compare({
    measured: 'a key through the main process and back, with 1,000 chats in the list beside 10',
    noticed: 'typing and sending',
    target: 1.5,
    run: many.press,
    floor: few.press,
  })
  await few.close()
  await many.close()

  const all = Array.from({ length: MESSAGES }, (_, index) => index)
  const photos = await typist(net, 1, all.map(photo))
  const texts = await typist(
    net,
    1,
    all.map((index) => `text ${index}`),
  )
  const beside = await compare({
    measured: 'a key through the main process and back, in a chat of 200 pictures beside 200 texts',
    noticed: 'typing and sending',
    target: 1.5,
    run: photos.press,
    floor: texts.press,
  })
  await photos.close()
  await texts.close()
  await net.close()
  return [row, beside]
}
