/*
 * Fills a conversation in a first run, leaves it, and opens a second run on the same installation,
 * which loads just 30 of the stored rows. The cases then check that the rows above those still
 * take part in unread counts, read reports, receipts, edits, reactions and the queue of unsent
 * texts. Older pages are loaded on request until `hasMore` is false, so a case can act before,
 * during or after a load.
 */
import { describe, expect, it, vi } from 'vitest'
import { BOB } from '../testing/account.ts'
import { BOBS_DEVICE, chat, fromBob } from '../testing/chat.ts'
import { OWN_DEVICE } from '../testing/messenger.ts'

const BOBS_PHONE = 'b1'.repeat(16)

type Chat = Awaited<ReturnType<typeof chat>>

const fromPhone = (seq: number, ts: number) => ({
  id: `${BOBS_PHONE}:${seq}`,
  text: 'from the phone',
  ts,
  order: { l: ts, c: 0, dev: BOBS_PHONE, seq },
})

async function restart({ leave, installation }: Chat): Promise<Chat> {
  // The first run has to end before the next one opens the same installation.
  await leave()
  return chat(installation)
}

/** The next run of a program in which 70 unread texts have come after whatever it did first. */
async function buried(first: (alice: Chat) => unknown = () => {}): Promise<Chat> {
  const alice = await chat()
  // Awaited before the 70 texts come, so that whatever it adds ends up above the rows that the
  // next run loads.
  await first(alice)
  for (let seq = 1; seq <= 70; seq++) alice.appendIncomingMessage(BOB, fromBob(seq))
  return restart(alice)
}

async function allRows({ conversation, storage, convId, rows }: Chat) {
  // The conversation is asked for anew in each round, as loading a page changes its `hasMore`.
  while (conversation()?.hasMore) await storage.loadOlderMessages(convId)
  return rows(convId)
}

describe('unread texts above the loaded rows', () => {
  it('count once, however many pages are loaded', async () => {
    const alice = await buried()
    expect(alice.conversation()).toMatchObject({ unread: 70, messages: { length: 30 } })
    await alice.storage.loadOlderMessages(alice.convId)
    // Numbers 1 and 20 are stored already and must not count again, whether their page is loaded
    // or not. Only 71 is new, so 70 becomes 71.
    for (const seq of [1, 20, 71]) alice.appendIncomingMessage(BOB, fromBob(seq))
    expect(alice.conversation()?.unread).toBe(71)
  })

  it('are read with the others, and their senders are told', async () => {
    const alice = await buried((first) => first.appendIncomingMessage(BOB, fromPhone(9, 900)))
    alice.far.read = vi.fn()
    alice.markRead(alice.convId)
    // One entry for each sending device, with its highest number: the 70 texts of one device make
    // a single entry, and the one from the phone has its own.
    expect(alice.far.read).toHaveBeenCalledExactlyOnceWith(BOB, [
      { deviceHex: BOBS_PHONE, seq: 9 },
      { deviceHex: BOBS_DEVICE, seq: 70 },
    ])
    expect((await restart(alice)).conversation()?.unread).toBe(0)
  })

  it('take in one that comes late, which hides nothing that is stored below it', async () => {
    const alice = await buried()
    alice.appendIncomingMessage(BOB, fromPhone(9, 900))
    expect(alice.conversation()?.unread).toBe(71)
    // The 40 stored texts that were not loaded lie below the late one, and must still come when
    // older pages are asked for: 70 and 1 make 71.
    expect(await allRows(alice)).toHaveLength(71)
  })

  it.each([
    ['within it', 1030, 30],
    ['above all that is stored', 900, 0],
  ])('show one that comes while a page is on the way: %s', async (_, ts, place) => {
    const alice = await buried()
    if (place === 0) await alice.storage.loadOlderMessages(alice.convId)
    // Not awaited yet, so that the late text arrives between the request for the page and its
    // result.
    const page = alice.storage.loadOlderMessages(alice.convId)
    const late = fromPhone(9, ts)
    alice.appendIncomingMessage(BOB, late)
    await page
    const ids = (await allRows(alice)).map(({ id }) => id)
    expect([ids.length, ids.indexOf(late.id), alice.conversation()?.unread]).toEqual([
      71,
      place,
      71,
    ])
  })
})

describe('a row above the loaded ones', () => {
  it('is raised by the receipts that confirm it', async () => {
    const alice = await buried(async ({ sent }) => {
      for (const seq of [1, 2, 3, 4]) await sent(seq)
    })
    alice.markSentRead(BOB, [{ deviceHex: OWN_DEVICE, seq: 1 }])
    // Delivered up to number 3, except for the range from 2 to 2: number 2 stays `sent`, 3 becomes
    // `delivered`, and 4 lies beyond. Number 1 is `read` already and does not fall back.
    alice.markSentDelivered(BOB, [{ deviceHex: OWN_DEVICE, seq: 3 }], { [OWN_DEVICE]: [[2, 2]] })
    const own = (await allRows(await restart(alice))).filter(({ fromMe }) => fromMe)
    expect(own.map(({ status }) => status)).toEqual(['read', 'sent', 'delivered', 'sent'])
  })

  it.each([
    ['at rest', false],
    ['while its page is on the way', true],
  ])('is edited by its author alone, and reacted to: %s', async (_, isLoading) => {
    const alice = await buried(({ sent }) => sent(1))
    const target = `${BOBS_DEVICE}:20`
    if (isLoading) void alice.storage.loadOlderMessages(alice.convId)
    alice.applyIncomingEditByPeer(BOB, target, 'better', 2000, { did: BOB })
    // Bob names a row that Alice wrote, so its text has to stay `text 1`.
    alice.applyIncomingEditByPeer(BOB, `${OWN_DEVICE}:1`, 'forged', 2000, { did: BOB })
    alice.applyIncomingReaction(BOB, target, BOB, '👍', 'add')
    await alice.storage.flushWrites()

    // The list is built in order: the rows of the running program are read first, then those after
    // a restart. The changes must be in memory and in the store.
    for (const rows of [await allRows(alice), await allRows(await restart(alice))]) {
      expect(rows[0]).toMatchObject({ fromMe: true, text: 'text 1' })
      expect(rows.find(({ id }) => id === target)).toMatchObject({
        text: 'better',
        edits: { length: 2 },
        reactions: { [BOB]: ['👍'] },
      })
    }
  })
})

describe('queued texts above the loaded rows', () => {
  const queued = () =>
    buried(({ sendMessage, convId }) => {
      for (const text of ['one', 'two']) sendMessage(convId, text)
    })

  it('lose no attempt by asking for the same page', async () => {
    const { outbox, clock, attempts } = await queued()
    const failed = vi.spyOn(outbox, 'fail')
    clock.now += 10_000
    await outbox.tick()
    // Each attempt is waited for before it is acknowledged, as the second need not have begun when
    // the first is answered.
    for (const index of [0, 1]) (await vi.waitUntil(() => attempts[index])).ack(index + 1)
    expect(attempts.map(({ text }) => text)).toEqual(['one', 'two'])
    expect(failed).not.toHaveBeenCalled()
  })
})
