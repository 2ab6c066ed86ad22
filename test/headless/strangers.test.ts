/*
 * Sets a signed-in desktop against accounts that seal and publish what they like, and checks how
 * far this reaches: other chats, own rows, order, length of texts, blocked senders and the number
 * of kept keys. The tests seal through a `line` to the victim, publish on the test network and
 * read the chat through its view. Delivery is asynchronous, so where nothing may change, a last
 * text is sent behind the others and awaited first.
 */
import { MSG_TYPE } from '@quorl/app-core/lib/proto'
import { expect, it } from 'vitest'
import { encodeEnvelope } from '../../packages/app-core/src/domains/message/chat/wire/index.ts'
import type { ChatMessageView } from '../../src/bridge/chat/index.ts'
import { bytesOf, createAttacker, victimOf } from './attacker.ts'
import {
  aliceAndBob,
  type Chat,
  chatWith,
  connected,
  entryOf,
  eventually,
  listOf,
  openNetwork,
  openOnly,
  restart,
  signedIn,
} from './chats.ts'
import type { Desk } from './desk.ts'
import { createHostileMessages } from './hostile-messages.ts'

/**
 * Compares the whole list in order, so a text too many fails just as a missing one does.
 */
const shows = (chat: Chat, ...texts: string[]) =>
  eventually(async () => expect(await chat.texts()).toEqual(texts))

async function answer(chat: Chat, text: string): Promise<void> {
  await chat.write(text)
  // Waits until no row is `sending`, so that the test goes on only after the answer has left.
  await eventually(async () => expect(await chat.statuses()).not.toContain('sending'))
}

/** Bob has a first text from Mallory. */
async function bobAndMallory() {
  const net = await openNetwork()
  const { desk, did } = await signedIn(net)
  const mallory = createAttacker(net)
  const line = mallory.lineTo(victimOf(net, did))
  const send = (...message: Parameters<typeof line.seal>) => mallory.publish(line.seal(...message))
  send('first')
  const chat = await openOnly(desk)
  await shows(chat, 'first')
  return { net, desk, did, mallory, send, chat }
}

async function allRows(chat: Chat) {
  for (let { olderCursor: cursor } = await chat.view(); cursor; ) {
    // The older rows may reach the view after `run` has returned, so each turn waits until the
    // cursor differs from the one it used. A missing cursor ends the loop.
    const before = cursor
    await chat.run({ action: 'load-older', cursor })
    await eventually(async () => expect((await chat.view()).olderCursor).not.toBe(before))
    cursor = (await chat.view()).olderCursor
  }
  return chat.rows()
}

it('keeps chats and own rows as they are, whatever another account seals, also over a restart', async () => {
  const { net, alice, bob } = await aliceAndBob()
  await answer(bob.chat, 'for Alice')
  // The rows with Alice are copied below and compared later, so their status has to be final by
  // now.
  await eventually(async () => expect((await bob.chat.statuses()).at(-1)).toBe('delivered'))
  const mallory = createAttacker(net)
  const line = mallory.lineTo(victimOf(net, bob.did))
  const chat = await chatWith(bob.desk, mallory.did)
  await answer(chat, 'for Mallory')
  // Replaces the page's row ids with those that `messageNames` has for them, so that rows can be
  // compared across a restart and the hostile messages can be given the same ids.
  const stored = (desk: Desk, rows: readonly ChatMessageView[]) =>
    rows.map((row) => ({ ...row, id: desk.data().messageNames.idOf(row.id) }))
  const rowsWithAlice = async (desk: Desk) =>
    stored(desk, await (await chatWith(desk, alice.did)).rows())
  const withAlice = await rowsWithAlice(bob.desk)
  const ids = [...withAlice, ...stored(bob.desk, await chat.rows())].map(({ id }) => id)
  const next = createHostileMessages(1, [...ids, `${mallory.deviceId}:3`])

  for (let count = 0; count < 400; count++) mallory.publish(line.seal(...next()))
  // Published behind the 400, so its appearance is the sign that they have been dealt with.
  mallory.publish(line.seal('the end'))
  await eventually(async () => expect(await chat.texts()).toContain('the end'))

  // Runs before and after the restart. Each time there must be two chats, unchanged rows with
  // Alice, one own text to Mallory and no reaction of the user's own. The ids and bodies it
  // returns must agree both times.
  async function seenAt(desk: Desk) {
    expect(await listOf(desk)).toHaveLength(2)
    expect(await rowsWithAlice(desk)).toEqual(withAlice)
    const rows = stored(desk, await allRows(await chatWith(desk, mallory.did)))
    const own = rows.filter(({ fromMe }) => fromMe).map(({ body }) => body)
    expect(own).toEqual([{ kind: 'text', text: 'for Mallory' }])
    expect(rows.flatMap(({ reactions }) => reactions).filter(({ mine }) => mine)).toEqual([])
    return rows.map(({ id, body }) => [id, body])
  }
  const seen = await seenAt(bob.desk)
  // If nearly all of the 400 had been dropped, the checks above would pass without having tested
  // much.
  expect(seen.length).toBeGreaterThan(100)
  expect(await seenAt(await restart(net, bob.desk))).toEqual(seen)
}, 180_000)

it('keeps a chat in order behind a message whose clock is years ahead', async () => {
  const { send, chat } = await bobAndMallory()

  // Twice the present time since 1970 is decades ahead. If rows were sorted by this clock as it
  // stands, 'an answer' and 'later' would come before 'ahead'.
  send('ahead', { hlc: { physicalTime: 2 * Date.now(), logicalCounter: 0 } })
  await shows(chat, 'first', 'ahead')
  await answer(chat, 'an answer')
  send('later')

  await eventually(async () => expect(await chat.texts()).toContain('later'))
  expect(await chat.texts()).toEqual(['first', 'ahead', 'an answer', 'later'])
})

it('hands the page no more of a text than a line needs, where it stands in one', async () => {
  const { desk, send, chat } = await bobAndMallory()
  // One letter and 50,000 emoji of two UTF-16 units each, 100,001 units in all. The letter shifts
  // the pairs, so the one at offsets 499 and 500 lies across a cut after 500 units.
  const long = `a${'👋'.repeat(50_000)}`

  send(`\0\0reply:${JSON.stringify({ t: long, q: { i: 'gone', s: long, d: long } })}`)
  await eventually(async () => expect(await chat.rows()).toHaveLength(2))
  const [, { id: messageId, body, reply }] = await chat.rows()
  await chat.run({ action: 'begin-reply', messageId })

  const { composer } = await chat.view()
  const target = composer.mode === 'reply' ? composer.target : undefined
  const lines = [
    (await entryOf(desk)).preview?.text,
    reply?.author,
    reply?.summary,
    target?.summary,
  ]
  // The four one-line places get 500 units each, while the body below keeps its full length.
  expect(lines.map((line) => line?.length)).toEqual([500, 500, 500, 500])
  expect(body).toEqual({ kind: 'text', text: long })
})

it('lets somebody who is blocked neither edit, nor react, nor leave a placeholder', async () => {
  const { net, desk: before, did, mallory, send, chat: first } = await bobAndMallory()
  const rows = await first.rows()
  const [{ id, timestamp: ts }] = rows
  net.state.accounts.get(did)?.blocks.set(mallory.did, Date.now())
  // The block was entered in the network's record, so the desktop is started and connected again
  // before the blocked account sends anything.
  const desk = await restart(net, before)
  await connected(desk)
  const anchorMsgId = { senderDeviceId: bytesOf(mallory.deviceId), senderSeq: 1 }
  const reaction = { targetMsgId: Buffer.from(id), reactorDid: bytesOf(''), emoji: 'hi', op: 1 }

  send(encodeEnvelope({ msgType: 0, anchorMsgId, bodyInline: 'new words' }), {
    messageType: MSG_TYPE.EDIT,
  })
  send(encodeEnvelope({ msgType: 0, reaction }), { messageType: MSG_TYPE.REACTION })
  desk.core().messages.appendUndecryptable(mallory.did, { id: `${mallory.deviceId}:9`, ts })
  // Carol's text goes out behind Mallory's messages. Once it is shown, unchanged rows mean that
  // those were refused and not merely late.
  const carol = createAttacker(net)
  carol.publish(carol.lineTo(victimOf(net, did)).seal('behind them'))
  await shows(await chatWith(desk, carol.did), 'behind them')

  expect(await (await chatWith(desk, mallory.did)).rows()).toEqual(rows)
})

/** The keys that are kept for messages which have not come. */
const waitingKeys = ({ disk }: Desk): number =>
  [...disk.secrets.values()].flatMap((text) => text.match(/"[0-9a-f]{64}:\d+"/g) ?? []).length

it('keeps few keys for what strangers have not sent, and all for those the user knows', async () => {
  const net = await openNetwork()
  const { desk, did, phone } = await signedIn(net)
  const victim = victimOf(net, did)
  /** Sends one text in a thousand, and gives an earlier one. */
  function writeRarely(account = net.phone.createAccount(), to = did) {
    const someone = createAttacker(net, account)
    const line = someone.lineTo(victim)
    const seal = (text: string) => line.seal(text, { receiver: bytesOf(to) })
    // The 6th message is sealed but held back. Skipping 993 more makes the next one the 1000th,
    // and 998 after that make the last one the 1999th. The receiver thus misses 999 and 998
    // messages, 1,997 for each writer.
    line.skip(5)
    const late = seal('6')
    line.skip(993)
    someone.publish(seal('1000'))
    line.skip(998)
    someone.publish(seal('1999'))
    return { ...someone, line, late }
  }

  const pal = net.phone.createAccount().did
  // This writer is the user's own phone with `pal` as receiver, so its texts belong in the
  // desktop's chat with `pal`.
  const own = writeRarely(phone, pal)
  const ownChat = await chatWith(desk, pal)
  await shows(ownChat, '1000', '1999')
  const friend = writeRarely()
  const chat = await chatWith(desk, friend.did)
  await shows(chat, '1000', '1999')
  // The answer comes before the strangers write, so this account is already known when their keys
  // pile up.
  await answer(chat, 'I know you')
  const strangers = Array.from({ length: 12 }, () => writeRarely())
  for (const stranger of strangers) await shows(await chatWith(desk, stranger.did), '1000', '1999')
  // At one key for each missing message, the phone and the friend account for 2 × 1,997 = 3,994.
  // That leaves the 12 strangers between about 6,000 and 8,000 of their 23,964.
  expect(waitingKeys(desk)).toBeLessThan(12_000)
  expect(waitingKeys(desk)).toBeGreaterThan(10_000)

  // A held-back text opens only with a key kept since the 1000th arrived, so showing it proves
  // that the strangers' keys did not push that one out.
  own.publish(own.late)
  await shows(ownChat, '6', '1000', '1999')
  friend.publish(friend.late)
  await shows(chat, '6', '1000', '1999', 'I know you')
  const [first] = strangers
  // Giving up keys of skipped messages must not end the session: what a stranger writes next still
  // opens.
  first.publish(first.line.seal('still here'))
  await shows(await chatWith(desk, first.did), '1000', '1999', 'still here')
})
