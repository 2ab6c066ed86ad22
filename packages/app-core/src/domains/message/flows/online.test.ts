import { startServiceNetwork } from '@quorl/dev-network'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { goOnline } from '../testing/online.ts'

const RUN = ['sending', 'sent', 'delivered', 'read']

/** The machine may be busy with other tests. */
const soon = (check: () => unknown) => vi.waitFor(check, { timeout: 10_000 })

/** Two people in a chat, each at a program of their own, over the real engine. */
async function chatting() {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const phone = net.phone.createAccount()
  const [alice, bob] = [await goOnline(net, phone), await goOnline(net)]
  const [toBob, toAlice] = [alice.addConversation(bob.did), bob.addConversation(alice.did)]
  const texts = () =>
    [alice.rows(toBob), bob.rows(toAlice)].map((rows) => rows.map((row) => row.text))
  return { net, phone, alice, bob, toBob, toAlice, texts }
}

describe('a text', () => {
  it('is sent, delivered and read, never the other way, and keeps its place', async () => {
    const { alice, bob, toBob, toAlice, texts } = await chatting()
    const statuses: (string | undefined)[] = []
    alice.state.subscribe(() => {
      const status = alice.rows(toBob)[0]?.status
      if (status !== statuses.at(-1)) statuses.push(status)
    })
    alice.sendMessage(toBob, 'hello')
    alice.sendMessage(toBob, 'there?')
    await soon(() => expect(texts()[1]).toEqual(['hello', 'there?']))
    bob.sendMessage(toAlice, 'yes')
    await soon(() => expect(texts()).toEqual(Array(2).fill(['hello', 'there?', 'yes'])))
    bob.setActiveConversation(toAlice)
    await soon(() => expect(alice.rows(toBob)[1].status).toBe('read'))
    expect(statuses).toEqual(RUN.filter((status) => statuses.includes(status)))
    expect(alice.rows(toBob)[0].id).toBe(bob.rows(toAlice)[0].id)
  })

  it('that comes live and by pull is one row, counted once', async () => {
    const { alice, bob, toBob, toAlice, texts } = await chatting()
    alice.sendMessage(toBob, 'hello')
    await soon(() => expect(texts()[1]).toEqual(['hello']))
    await bob.runtime.pullPeerNow(alice.did)
    await bob.runtime.syncOffline()
    expect(bob.state.snapshot()).toMatchObject([
      { id: toAlice, unread: 1, messages: { length: 1 } },
    ])
  })

  it('is on all devices of the account, and so is what becomes of it', async () => {
    const { net, phone, alice, bob, toBob, toAlice } = await chatting()
    const laptop = await goOnline(net, phone)
    const copies = () => laptop.rows(laptop.addConversation(bob.did))
    bob.sendMessage(toAlice, 'hello') // to all of her devices, so that receipts reach them too
    await soon(() => expect(copies()).toMatchObject([{ text: 'hello' }]))
    await soon(() => expect(alice.rows(toBob)).toHaveLength(1))
    alice.sendMessage(toBob, 'hi')
    await soon(() => expect(copies()[1]).toMatchObject({ text: 'hi', fromMe: true }))
    await soon(() => expect(bob.rows(toAlice)).toHaveLength(2))
    bob.markRead(toAlice)
    await soon(() => expect(copies()[1].status).toBe('read'))
    await soon(() => expect(alice.rows(toBob)[1]).toMatchObject({ id: copies()[1].id }))
  })

  it('of somebody blocked is neither shown nor confirmed', async () => {
    const { alice, bob, toBob, texts } = await chatting()
    bob.app.blocked.add(alice.did)
    alice.sendMessage(toBob, 'hello')
    await soon(() => expect(alice.rows(toBob)[0].status).toBe('sent'))
    await soon(() => expect(bob.app.refused).toBe(1))
    bob.app.blocked.clear()
    alice.sendMessage(toBob, 'sorry')
    await soon(() => expect(alice.rows(toBob)[1].status).toBe('delivered'))
    expect([alice.rows(toBob)[0].status, texts()[1]]).toEqual(['sent', ['sorry']])
  })
})

it('takes edits and reactions to the other side', async () => {
  const { alice, bob, toBob, toAlice, texts } = await chatting()
  alice.sendMessage(toBob, 'helo')
  await soon(() => expect(texts()[1]).toEqual(['helo']))
  await soon(() => expect(alice.rows(toBob)[0].status).toBe('delivered'))
  const [{ id }] = alice.rows(toBob)
  alice.editMessage(toBob, id, 'hello')
  bob.sendReaction(toAlice, id, '👍')
  await soon(() => expect(texts()[1]).toEqual(['hello']))
  await soon(() => expect(alice.rows(toBob)[0].reactions).toEqual({ [bob.did]: ['👍'] }))
})
