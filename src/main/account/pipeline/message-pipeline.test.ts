import { expect, it } from 'vitest'
import { aliceAndBob, eventually } from '../../../../test/headless/chats.ts'

it('fetches what a chat has missed when the user turns to it', async () => {
  const { net, alice, bob } = await aliceAndBob()
  const lost = net.faults.on({ deliver: true, account: bob.did, times: 1 }, 'drop')
  await alice.chat.write('are you there?')
  await eventually(() => expect(lost.hits).toBe(1))
  await eventually(async () => expect(await alice.chat.statuses()).toEqual(['delivered', 'sent']))
  expect(await bob.chat.texts()).toEqual(['hello'])

  await bob.chat.look()
  await eventually(async () => expect(await bob.chat.texts()).toEqual(['hello', 'are you there?']))
})
