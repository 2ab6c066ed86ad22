import { expect, it, onTestFinished } from 'vitest'
import { eventually, openNetwork, signedIn } from '../headless/chats.ts'
import { found, managementOf } from '../headless/groups.ts'
import { PATIENCE } from './screen.ts'
import { seat } from './two-people.ts'

it('lists a group with its unread texts in a real window, and after a restart', async () => {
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
  await alice.kill()

  const again = await alice.desk.start()
  await expect.poll(() => again.conversation.textContent(), PATIENCE).toContain('Friends')
  await expect.poll(again.unread, PATIENCE).toBe(2)
}, 180_000)
