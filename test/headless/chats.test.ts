import { describe, expect, it, vi } from 'vitest'
import {
  aliceAndBob,
  type Chat,
  chatWith,
  connected,
  entryOf,
  eventually,
  listOf,
  openOnly,
  restart,
  signedIn,
  skipTime,
} from './chats.ts'
import type { Desk } from './desk.ts'

vi.setConfig({ testTimeout: 60_000 })

const BROKEN = { status: 500, code: 'ERR_SERVER' }

const expectStatuses = (chat: Chat, ...statuses: (string | null)[]) =>
  eventually(async () => expect(await chat.statuses()).toEqual(statuses))

const expectTexts = (chat: Chat, ...texts: string[]) =>
  eventually(async () => expect(await chat.texts()).toEqual(texts))

function comeBack({ window }: Desk, awayMs: number): void {
  window.turn(false)
  skipTime(awayMs)
  window.turn(true)
}

/** The newest row with all that the timeline knows of it. */
const lastRow = (desk: Desk) => desk.core().messages.snapshot()[0].messages.at(-1)

describe('a text', () => {
  it('is exchanged until it is read, and all is there again after a restart', async () => {
    const { net, alice, bob } = await aliceAndBob()
    expect(await entryOf(bob.desk)).toMatchObject({ unread: 1, preview: { text: 'hello' } })
    await bob.chat.look()
    await bob.chat.write('hi')
    await eventually(async () => {
      expect(await alice.chat.lines()).toEqual([
        ['me', 'hello', 'read'],
        ['peer', 'hi', null],
      ])
      expect(await bob.chat.lines()).toEqual([
        ['peer', 'hello', null],
        ['me', 'hi', 'delivered'],
      ])
    })
    const devices = () =>
      [alice, bob].map(({ did }) => [...(net.state.accounts.get(did)?.devices.keys() ?? [])])
    const before = devices()

    for (const { desk, chat } of [alice, bob]) {
      const { idOf } = desk.data().messageNames
      const rows = (await chat.rows()).map((row) => ({ ...row, id: idOf(row.id) }))
      const seen = [rows, await entryOf(desk)]
      const again = await restart(net, desk)
      const reopened = await openOnly(again)
      expect([await reopened.rows(), await entryOf(again)]).toEqual(seen)
    }
    expect(devices()).toEqual(before)
  })

  it('is sent, delivered and read, never the other way, and keeps its place', async () => {
    const { alice, bob } = await aliceAndBob()
    const { messages } = alice.desk.core()
    const statuses: unknown[] = []
    messages.subscribe(() => {
      const status = messages.snapshot()[0].messages[1]?.status
      if (status !== statuses.at(-1)) statuses.push(status)
    })
    await alice.chat.write('there?')
    await alice.chat.write('Bob?')
    await expectStatuses(alice.chat, 'delivered', 'delivered', 'delivered')
    await bob.chat.write('yes')
    await bob.chat.look()
    await expectStatuses(alice.chat, 'read', 'read', 'read', null)

    // The receipt may overtake the relay's answer.
    const run = ['sending', 'sent', 'delivered', 'read']
    expect([run, run.toSpliced(1, 1)]).toContainEqual(statuses)
    await eventually(async () => expect(await alice.chat.ids()).toEqual(await bob.chat.ids()))
    expect(await alice.chat.texts()).toEqual(['hello', 'there?', 'Bob?', 'yes'])
  })

  it('stands above its answer, although the clock was put back before it left', async () => {
    const { net, alice, bob } = await aliceAndBob()
    skipTime(8 * 3600_000)
    for (const text of ['question', 'and another']) {
      alice.desk.core().messages.sendMessage(alice.chat.conversationId, text)
    }
    skipTime(-8 * 3600_000)
    await expectTexts(bob.chat, 'hello', 'question', 'and another')
    await bob.chat.write('answer')

    const talk = ['hello', 'question', 'and another', 'answer']
    await expectTexts(alice.chat, ...talk)
    await expectTexts(await openOnly(await restart(net, alice.desk)), ...talk)
  })

  it('that comes live and by pull is one row, counted once', async () => {
    const { net, alice, bob } = await aliceAndBob()
    const doubled = net.faults.on({ deliver: true, account: bob.did }, 'double')
    await alice.chat.write('again')
    await expectTexts(bob.chat, 'hello', 'again')
    await bob.desk.core().messages.pullPeerNow(alice.did)
    await bob.desk.core().messages.syncOffline()
    expect(doubled.hits).toBeGreaterThan(0)
    expect(await bob.chat.texts()).toEqual(['hello', 'again'])
    expect(await entryOf(bob.desk)).toMatchObject({ unread: 2 })
  })

  it('is on all devices of the account, and so is what becomes of it', async () => {
    const { net, alice, bob } = await aliceAndBob()
    const { desk: laptop } = await signedIn(net, alice.phone)
    const copies = await chatWith(laptop, bob.did)
    // Lists of devices are kept for a while.
    skipTime(3600_000)
    await bob.chat.write('hi')
    await eventually(async () => expect(await copies.texts()).toContain('hi'))
    await alice.chat.write('how are you?')
    await eventually(async () => expect(await bob.chat.texts()).toContain('how are you?'))
    await bob.chat.look()
    await eventually(async () => {
      expect((await copies.lines()).at(-1)).toEqual(['me', 'how are you?', 'read'])
      expect(lastRow(laptop)?.id).toBe(lastRow(alice.desk)?.id)
    })
  })

  it('is edited and reacted to on both sides', async () => {
    const { alice, bob } = await aliceAndBob()
    const [messageId] = await alice.chat.ids()
    await alice.chat.run({ action: 'begin-edit', messageId })
    await alice.chat.write('hello Bob')
    await bob.chat.run({ action: 'set-reaction', messageId, emoji: '👍', selected: true })
    for (const [{ chat }, mine] of [
      [alice, false],
      [bob, true],
    ] as const) {
      const reactions = [{ emoji: '👍', count: 1, mine }]
      const row = { body: { text: 'hello Bob' }, editedAt: expect.any(Number), reactions }
      await eventually(async () => expect(await chat.rows()).toMatchObject([row]))
    }
    expect((await alice.chat.view()).composer).toEqual({ mode: 'text', text: '' })
  })

  it('shows the reaction that came while the program was closed, once its chat is opened', async () => {
    const { net, alice, bob } = await aliceAndBob()
    const [{ id: messageId }] = await bob.chat.rows()
    await alice.desk.stop()
    await bob.chat.run({ action: 'set-reaction', messageId, emoji: '👍', selected: true })
    const reacted = [{ reactions: [{ emoji: '👍', count: 1 }] }]
    await eventually(async () => expect(await bob.chat.rows()).toMatchObject(reacted))

    const desk = await restart(net, alice.desk)
    await connected(desk)
    const chat = await openOnly(desk)
    await eventually(async () => expect(await chat.rows()).toMatchObject(reacted))
  })
})

/** How many messages were refused for good, and how many wait for their rows. */
const refusedAndWaiting = async (desk: Desk) =>
  desk
    .data()
    .database.getAccountDb()
    ?.getFirstAsync(`SELECT
    (SELECT count(*) FROM receipt_exclusion WHERE ranges <> '[]') AS refused,
    (SELECT count(*) FROM pending_inbound) AS waiting`)

describe('a message', () => {
  it('counts as read only once the user can have seen it', async () => {
    const { alice, bob } = await aliceAndBob()
    await bob.chat.look()
    await alice.chat.write('good to see you')
    await expectStatuses(alice.chat, 'read', 'read')
    expect(await entryOf(bob.desk)).toMatchObject({ unread: 0 })

    bob.desk.window.turn(false)
    await alice.chat.write('are you there?')
    await expectStatuses(alice.chat, 'read', 'read', 'delivered')
    await eventually(async () => expect(await entryOf(bob.desk)).toMatchObject({ unread: 1 }))
    bob.desk.window.turn(true)
    expect(await entryOf(bob.desk)).toMatchObject({ unread: 0 })
    await expectStatuses(alice.chat, 'read', 'read', 'read')
  })

  it('is told as read by who comes back after so long that the program connects anew', async () => {
    const { alice, bob } = await aliceAndBob()
    bob.desk.window.turn(false)
    await bob.chat.look()
    comeBack(bob.desk, 60_000)
    await expectStatuses(alice.chat, 'read')
  })

  it.each([
    [true, 'delivered'],
    [false, 'read'],
  ])(
    'that is read before the privacy settings have come waits for them: hidden %s',
    async (hideReadReceipt, status) => {
      const { net, alice, bob } = await aliceAndBob()
      Object.assign(net.state.accounts.get(bob.did)?.privacy ?? {}, { hideReadReceipt })
      const fault = net.faults.on({ path: '/v1/privacy/get' }, BROKEN)
      const desk = await restart(net, bob.desk)
      await eventually(() => expect(desk.data().connection()).toBe('failed'))
      const chat = await openOnly(desk)
      await chat.look()

      fault.lift()
      comeBack(desk, 0)
      await connected(desk)
      await chat.write('hi') // behind any receipt
      await expectStatuses(alice.chat, status, null)
    },
  )

  it('waits at the store until the block list has come', async () => {
    const { net, alice, bob } = await aliceAndBob()
    const carol = await signedIn(net)
    await bob.desk.stop()
    await alice.chat.write('blocked')
    await (await chatWith(carol.desk, bob.did)).write('welcome')
    await expectStatuses(alice.chat, 'delivered', 'sent')
    await eventually(() => expect(lastRow(carol.desk)?.status).toBe('sent'))
    net.state.accounts.get(bob.did)?.blocks.set(alice.did, Date.now())

    const fault = net.faults.on({ path: '/v1/blocks/list' }, BROKEN)
    const desk = await restart(net, bob.desk)
    const previews = async () => (await listOf(desk)).map(({ preview }) => preview?.text)
    await eventually(() => expect(fault.hits).toBeGreaterThan(1))
    expect([desk.data().connection(), await previews()]).toEqual(['connecting', ['hello']])

    fault.lift()
    await connected(desk)
    await desk.core().messages.pullPeerNow(alice.did)
    await eventually(async () => expect(await previews()).toEqual(['welcome', 'hello']))
    expect(await alice.chat.statuses()).toEqual(['delivered', 'sent'])
  })

  it('of somebody who was blocked is not confirmed by the receipts that follow', async () => {
    const { net, alice, bob } = await aliceAndBob()
    const blocks = net.state.accounts.get(bob.did)?.blocks
    await bob.desk.stop()
    await alice.chat.write('blocked')
    await expectStatuses(alice.chat, 'delivered', 'sent')
    blocks?.set(alice.did, Date.now())
    const blocking = await restart(net, bob.desk)
    await connected(blocking)
    await blocking.core().messages.pullPeerNow(alice.did)
    await eventually(async () =>
      expect(await refusedAndWaiting(blocking)).toEqual({ refused: 1, waiting: 0 }),
    )

    blocks?.clear()
    const chat = await openOnly(await restart(net, blocking))
    await alice.chat.write('sorry')
    await expectStatuses(alice.chat, 'delivered', 'sent', 'delivered')
    expect(await chat.texts()).toEqual(['hello', 'sorry'])
  })

  it.each([
    ['the store is silent meanwhile', 0],
    ['the clock is set back meanwhile', -60_000],
  ])('written after its chat was deleted is shown, though %s', async (_, ms) => {
    const { net, alice, bob } = await aliceAndBob()
    const { desk, chat } = bob
    const catchUp = net.faults.on({ path: '/v1/messages', account: bob.did }, 'silent')
    const session = desk.session()
    const { conversationId } = chat
    await desk.conversations.perform({ action: 'delete', session, conversationId })
    await eventually(() => expect(catchUp.hits).toBeGreaterThan(0))
    skipTime(ms)
    await alice.chat.write('dinner?')
    await eventually(async () => expect(await listOf(desk)).toHaveLength(1))
    const back = await chatWith(desk, alice.did)
    await back.write('gladly')
    await expectTexts(alice.chat, 'hello', 'dinner?', 'gladly')

    catchUp.lift()
    await expectTexts(await openOnly(await restart(net, desk)), 'dinner?', 'gladly')
  })
})

describe('with a relay that fails', () => {
  /** How often the only waiting text has failed; undefined once it waits no more. */
  async function failuresOf(desk: Desk): Promise<number | undefined> {
    const { database, outboxRows } = desk.data()
    const db = database.getAccountDb()
    const info = db && (await outboxRows.outboxHoldInfoOf(db, lastRow(desk)?.id ?? ''))
    return info?.retry
  }

  /** Lets the pause before the next attempt pass at once. */
  async function retryNow(desk: Desk): Promise<void> {
    const { database, outboxRows } = desk.data()
    const db = database.getAccountDb()
    if (db) await outboxRows.markConvOutboxDue(db, (await entryOf(desk)).id)
    await desk.core().messages.resumeOutbox()
  }

  it('texts wait on both sides, and arrive once', async () => {
    const { net, alice, bob } = await aliceAndBob()
    const [relay] = net.relays
    await relay.stop()
    await alice.chat.write('from alice')
    await bob.chat.write('from bob')
    for (const { desk } of [alice, bob]) {
      await eventually(async () => expect(await failuresOf(desk)).toBeGreaterThan(0))
      expect(lastRow(desk)?.status).toBe('sending')
    }

    await relay.restart()
    for (const { desk } of [alice, bob]) comeBack(desk, 30_000)
    for (const { chat } of [alice, bob]) {
      await eventually(async () => {
        expect((await chat.texts()).sort()).toEqual(['from alice', 'from bob', 'hello'])
        expect(await chat.statuses()).not.toContain('sending')
      })
    }
  })

  it.each(['cut', 'cut-after-applying'] as const)(
    'a text whose push is %s is sent again under its number, also after a restart',
    async (action) => {
      const { net, alice, bob } = await aliceAndBob()
      const fault = net.faults.on({ push: true, account: alice.did }, action)
      await alice.chat.write('once')
      await eventually(async () => expect(await failuresOf(alice.desk)).toBeGreaterThan(0))
      const { sentDev, sentSeq } = lastRow(alice.desk) ?? {}
      await alice.desk.stop()
      expect(fault.hits).toBeGreaterThan(0)
      fault.lift()

      const desk = await restart(net, alice.desk)
      await connected(desk)
      await eventually(async () => {
        await retryNow(desk)
        expect(lastRow(desk)?.id).toBe(`${sentDev}:${sentSeq}`)
      })
      await (await openOnly(desk)).write('and no more')
      await expectTexts(bob.chat, 'hello', 'once', 'and no more')
    },
  )

  it('an edit keeps its words and says that it has failed, and can be saved again', async () => {
    const { net, alice, bob } = await aliceAndBob()
    const [{ id: messageId }] = await alice.chat.rows()
    const [relay] = net.relays
    await relay.stop()
    await alice.chat.run({ action: 'begin-edit', messageId })
    await alice.chat.write('hello Bob')
    const composer = { mode: 'edit', text: 'hello Bob', status: 'failed' }
    await eventually(async () => expect(await alice.chat.view()).toMatchObject({ composer }))
    expect(await alice.chat.texts()).toEqual(['hello'])

    await relay.restart()
    for (const { desk } of [alice, bob]) {
      await desk.core().messages.reconnect()
      await connected(desk)
    }
    await alice.chat.run({ action: 'submit-composer' })
    await expectTexts(bob.chat, 'hello Bob')
  })

  it('a text fails visibly after the last retry, and is sent when the user asks', async () => {
    const { net, alice, bob } = await aliceAndBob()
    const [relay] = net.relays
    await relay.stop()
    await alice.chat.write('anybody?')
    await eventually(async () => {
      await retryNow(alice.desk)
      expect(await alice.chat.statuses()).toEqual(['delivered', 'failed'])
    })
    expect(await entryOf(alice.desk)).toMatchObject({ preview: { failed: true } })
    const [, { id: messageId }] = await alice.chat.rows()

    await relay.restart()
    for (const { desk } of [alice, bob]) {
      await desk.core().messages.reconnect()
      await connected(desk)
    }
    await alice.chat.run({ action: 'retry-message', messageId })
    await expectStatuses(alice.chat, 'delivered', 'delivered')
    await expectTexts(bob.chat, 'hello', 'anybody?')
  })
})
