import { parseMention } from '@quorl/app-core/domains/message/chat/wire'
import { shortDid } from '@quorl/app-core/lib'
import { expect, it, onTestFinished } from 'vitest'
import { eventually, openNetwork, signedIn } from '../headless/chats.ts'
import { found, managementOf } from '../headless/groups.ts'
import { PATIENCE } from './screen.ts'
import { seat } from './two-people.ts'

it('lists a group and opens its chat in a real window, also after a restart', async () => {
  const net = await openNetwork()
  const alice = await seat(net, onTestFinished)
  const { desk } = await signedIn(net)
  const bob = await found(desk, 'group')
  await managementOf(bob, 'group').add(alice.account.did)
  await eventually(() => expect(bob.notices()).toHaveLength(2)) // or it would stand below the texts
  bob.write('hello')
  bob.write('is anybody here?')

  const shows = (text: string) =>
    expect.poll(() => alice.conversation.textContent(), PATIENCE).toContain(text)
  await shows('Friends')
  await shows('is anybody here?')
  await expect.poll(alice.unread, PATIENCE).toBe(2)

  await alice.openChat()
  await expect.poll(alice.lines, PATIENCE).toHaveLength(2)
  const name = shortDid(desk.data().accountDid)
  await alice.page.getByRole('button', { name, exact: true }).waitFor()
  await alice.write('I am')
  await bob.shows('hello', 'is anybody here?', 'I am')
  await alice.page.getByRole('textbox', { name: '输入消息' }).pressSequentially('@')
  await alice.page.getByRole('option', { name }).click()
  await alice.page.keyboard.press('Enter')
  await eventually(() => expect(parseMention(bob.texts().at(-1) ?? '')?.mentions).toHaveLength(1))
  const talk = await alice.lines()
  await alice.kill()

  const again = await alice.desk.start()
  await expect.poll(() => again.conversation.textContent(), PATIENCE).toContain('Friends')
  await again.openChat()
  await expect.poll(again.lines, PATIENCE).toHaveLength(talk.length)
  expect((await again.lines()).map(([text]) => text)).toEqual(talk.map(([text]) => text))
}, 180_000)
