import { startServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished, vi } from 'vitest'
import { install } from './index.ts'
import { type Messenger, openMessenger } from './messenger.ts'

async function network() {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  return net
}

async function join(net: Awaited<ReturnType<typeof network>>, account = net.phone.createAccount()) {
  const desk = install(net)
  await desk.enroll(account)
  const messenger = await openMessenger(desk)
  await messenger.start()
  return messenger
}

const textsOf = async (reader: Messenger, writer: Messenger) =>
  (await reader.received(writer.did)).map(({ text }) => text)

it('exchanges texts', async () => {
  const net = await network()
  const [alice, bob] = [await join(net), await join(net)]
  await alice.write(bob.did, 'hello')
  await vi.waitFor(async () => expect(await textsOf(bob, alice)).toEqual(['hello']))
  await vi.waitFor(async () =>
    expect(await alice.written(bob.did)).toEqual([{ text: 'hello', status: 'delivered' }]),
  )
})
