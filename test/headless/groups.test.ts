import { expect, it } from 'vitest'
import { eventually, openNetwork } from './chats.ts'
import { threeIn } from './groups.ts'

const KINDS = ['group', 'privacy'] as const

it.each(KINDS)('lets three people talk in a group of the kind "%s"', async (kind) => {
  const net = await openNetwork()
  const { alice, bob, carol } = await threeIn(net, kind)
  alice.write('welcome')
  for (const member of [alice, bob, carol]) await member.shows('welcome')
  bob.write('hello')
  for (const member of [alice, bob, carol]) await member.shows('welcome', 'hello')
  await eventually(() => expect(bob.rows().at(-1)?.status).toBe('sent'))
})
