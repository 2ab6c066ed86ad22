import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { frameContactCard } from '@quorl/app-core/domains/message'
import { shortDid } from '@quorl/app-core/lib'
import { lengthen } from '@quorl/dev-network'
import { builtinAvatarIdFor } from '@quorl/ui-shared/assets/avatars'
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
  skipTime,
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
  expect(await entryOf(again)).toMatchObject({ name: '@bobby', avatarUrl })
  expect(await again.avatar(avatarUrl)).toEqual(served)
})

it.each(['writes to', 'hears from'])(
  'keeps the name of somebody whom the user has looked up and %s',
  async (way) => {
    const { net, desk, bob } = await stranger()
    net.phone.present(bob, { username: 'bobby' })
    const { display } = desk.data()
    display.refreshPeer(bob.did)
    await eventually(() => expect(display.peerName(bob.did)).toBe('@bobby'))
    const { messages } = desk.core()
    if (way === 'hears from') receive(desk, bob.did, 1)
    else messages.sendMessage(messages.addConversation(bob.did), 'hello')
    await eventually(async () => expect(await entryOf(desk)).toMatchObject({ name: '@bobby' }))

    await desk.stop()
    await net.close()
    expect(await entryOf(await restart(net, desk))).toMatchObject({ name: '@bobby' })
  },
)

it('shows the picture of somebody whose card is in an open chat', async () => {
  const { net, desk, bob } = await stranger()
  const carol = net.phone.createAccount()
  net.phone.present(carol, { avatar: await picture(300, 200) })
  receive(desk, bob.did, 1, frameContactCard({ did: carol.did, name: 'Carol' }))
  const chat = await chatWith(desk, bob.did)
  const card = { body: { kind: 'contact', avatarUrl: expect.stringMatching(/\/avatar%2F/) } }
  await eventually(async () =>
    expect(await chat.view()).toMatchObject({ messages: { value: [card] } }),
  )
})

it.each(['call them so no more', 'have them for no contact any more'])(
  'forgets what the user called somebody once they %s',
  async (end) => {
    const { net, desk, alice, bob } = await stranger()
    net.phone.addContact(alice, bob.did, 'Robert')
    const { messages } = desk.core()
    const shows = (name: string) =>
      eventually(async () => expect(await entryOf(desk)).toMatchObject({ name }))
    messages.sendMessage(messages.addConversation(bob.did, 'Bobby'), 'hello')
    await shows('Robert')
    if (end.startsWith('call')) net.phone.addContact(alice, bob.did, '')
    else net.phone.removeContact(alice, bob.did)
    await shows(shortDid(bob.did))
  },
)

it('shows its own picture to itself, and to whoever else has the account', async () => {
  const { net, desk, alice } = await stranger()
  const { account } = desk.session()
  const bytes = await picture(300, 300)
  const { signal } = new AbortController()
  const hotel = { body: '<html>Welcome to the hotel</html>' }
  const fault = net.faults.on({ path: 'PUT /objects/', times: 1 }, hotel)
  await expect(desk.avatars.upload(bytes, signal, alice.did)).rejects.toThrow('ERR_UPLOAD')
  expect(fault.hits).toBe(1)
  const ref = await desk.avatars.upload(bytes, signal, alice.did)
  await desk.data().myProfile.setAvatar(ref)
  const url = `quorl-avatar://${account?.slice(7)}/user/${account?.slice(7)}/${encodeURIComponent(ref)}`
  const { desk: other } = await signedIn(net, alice)
  for (const { conversations, avatar } of [desk, other]) {
    await eventually(async () =>
      expect(await conversations.getSnapshot()).toMatchObject({
        value: { data: { accountAvatarUrl: url } },
      }),
    )
    expect((await avatar(url))?.status).toBe(200)
  }
  await desk.data().myProfile.setAvatar('')
  const picked = builtinAvatarIdFor(alice.did)
  await eventually(() =>
    expect(desk.data().display.accountAvatarUrl()).toContain(`builtin%3A${picked}`),
  )
})

it('serves only what is shown, only to its account, and leaves nothing of one that goes', async () => {
  const { net, desk, alice, bob } = await stranger()
  const [before, after] = [await picture(10, 10), await picture(20, 20)]
  net.phone.present(bob, { avatar: before })
  receive(desk, bob.did, 1)
  const urlOf = async () => {
    const { avatarUrl = '' } = await entryOf(desk)
    expect(avatarUrl).toContain('avatar%2F')
    return avatarUrl
  }
  const former = await eventually(urlOf)
  net.phone.present(bob, { avatar: after })
  skipTime(60_000)
  await (await chatWith(desk, bob.did)).look()
  const url = await eventually(async () => {
    expect(await urlOf()).not.toBe(former)
    return urlOf()
  })
  expect([await desk.avatar(former), (await desk.avatar(url))?.status]).toEqual([
    { status: 404 },
    200,
  ])
  await desk.avatars.removeAccount(alice.did)
  expect(readdirSync(join(desk.disk.avatars, 'documents/avatar-cache'))).toEqual([])
  await desk.owner.switchAccount(null)
  expect(await desk.avatar(url)).toEqual({ status: 404 })
})

it('fetches a picture in the end that could not be had before the connection was back', async () => {
  const { net, desk, bob } = await stranger()
  const tooLong = { bytes: lengthen(30 * 2 ** 20) } // that alone ends the download at once
  const fault = net.faults.on({ path: 'GET /objects/' }, tooLong)
  net.phone.present(bob, { avatar: await picture(10, 10) })
  receive(desk, bob.did, 1)
  await eventually(async () => {
    await entryOf(desk)
    expect(fault.hits).toBe(1)
  })
  fault.lift()
  await eventually(async () => {
    for (const result of ['fail', 'ok'] as const) desk.data().noteNetStep('waku', result)
    const { avatarUrl } = await entryOf(desk)
    expect(avatarUrl).toContain('avatar%2F')
  })
})

it('learns soon after an outage what to call somebody whom nobody could be asked for', async () => {
  const { net, desk, bob } = await stranger()
  const paths = ['/v1/profile/batch-get', '/v1/resolve']
  const faults = paths.map((path) => net.faults.on({ path }, 'cut'))
  net.phone.present(bob, { username: 'bobby' })
  receive(desk, bob.did, 1)
  await eventually(async () => {
    await entryOf(desk)
    for (const { hits } of faults) expect(hits).toBeGreaterThan(0)
  })
  for (const fault of faults) fault.lift()
  const soon = 20_000 // after half a minute he is asked for anyway
  await vi.waitFor(async () => {
    for (const result of ['fail', 'ok'] as const) desk.data().noteNetStep('waku', result)
    expect(await entryOf(desk)).toMatchObject({ name: '@bobby' })
  }, soon)
})
