import sharp from 'sharp'
import { expect, it, vi } from 'vitest'
import {
  chatWith,
  entryOf,
  eventually,
  openNetwork,
  receive,
  restart,
  signedIn,
} from '../../../../test/headless/chats.ts'

vi.setConfig({ testTimeout: 60_000 })

const picture = (width: number, height: number): Promise<Buffer> =>
  sharp({ create: { width, height, channels: 3, background: 'red' } })
    .jpeg()
    .toBuffer()

/** Alice has heard from Bob, who is no contact of hers. */
async function stranger() {
  const net = await openNetwork()
  const bob = net.phone.createAccount()
  const { desk, phone: alice } = await signedIn(net)
  return { net, desk, alice, bob }
}

it('shows people as they present themselves, also after a start without a network', async () => {
  const { net, desk, bob } = await stranger()
  net.phone.present(bob, { username: 'bobby', avatar: await picture(300, 200) })
  receive(desk, bob.did, 1)
  const shown = await eventually(async () => {
    const entry = await entryOf(desk)
    expect(entry).toMatchObject({ name: '@bobby' })
    expect(entry.avatarUrl).toMatch(/\/user\/.*\/avatar%2F/)
    return entry
  })
  const { header } = await (await chatWith(desk, bob.did)).view()
  expect(header).toMatchObject({ name: shown.name, avatarUrl: shown.avatarUrl })
  const { avatarUrl = '' } = shown
  const served = await desk.avatar(avatarUrl)
  expect(await sharp(served?.body).metadata()).toMatchObject({ format: 'png', width: 300 })

  await desk.stop()
  await net.close()
  const again = await restart(net, desk)
  expect((await entryOf(again)).avatarUrl).toBe(avatarUrl)
  expect(await again.avatar(avatarUrl)).toEqual(served)
})
