import { expect, it } from 'vitest'
import { createDesktopClient } from '../../bridge/application/client.ts'
import { openTransport } from '../../bridge/clients/transport.ts'
import type { ApplicationEvent } from '../../bridge/index.ts'
import { createLogins } from '../features/login/testing/logins.ts'
import { openDesktopIpc } from './testing/desktop.ts'
import { ALICE, BOB } from './testing/owner.ts'

/** The page's client on the real server. `sent` lists the operations that crossed. */
async function openProgram(...args: Parameters<typeof openDesktopIpc>) {
  const program = await openDesktopIpc(...args)
  const transport = openTransport(program.host(), 'application')
  const sent: string[] = []
  const client = createDesktopClient({
    ...transport,
    invoke(request) {
      sent.push((request as { operation: string }).operation)
      return transport.invoke(request)
    },
  })
  const heard: string[] = []
  const listen = (event: ApplicationEvent) => {
    if (event.kind === 'invalidated') heard.push(event.kind)
    else heard.push(`${event.snapshot.session.account} ${event.snapshot.conversations.length}`)
  }
  return { ...program, client, sent, heard, listen }
}

it('tells the page when the account changes, and who is signed in then', async () => {
  const { client, owner, heard, listen, addConversation } = await openProgram()
  await client.subscribe(listen)
  addConversation('Bob')

  await owner.switchAccount(BOB)

  expect(heard).toEqual([`${ALICE} 0`, `${ALICE} 1`, 'invalidated'])
  expect(await client.getIdentity()).toMatchObject({
    session: { account: BOB, generation: 2 },
    status: 'authenticated',
  })
  expect(heard.at(-1)).toBe(`${BOB} 0`)
})

it('binds a page that connects during a switch to the account that comes', async () => {
  const { client, owner } = await openProgram()

  const switching = owner.switchAccount(BOB)
  const snapshot = await client.connect()
  await switching

  expect(snapshot.session).toEqual({ account: BOB, generation: 2 })
  await expect(client.getIdentity()).resolves.toMatchObject({ status: 'authenticated' })
})

it('gives no answer of a session that ended meanwhile', async () => {
  const { client, owner } = await openProgram()
  await client.connect()

  const asked = client.getSnapshot()
  const switching = owner.switchAccount(BOB)

  await expect(asked).rejects.toThrow('ERR_STALE_SESSION')
  await switching
})

it('connects once for all calls, and listens only while the page does', async () => {
  const { client, sent, heard, listen, addConversation } = await openProgram()

  const [stop, stopOther] = await Promise.all([client.subscribe(listen), client.subscribe(listen)])
  await client.getIdentity()
  stop()
  stop()
  stopOther()
  addConversation('Bob')

  expect(sent).toEqual(['connect', 'subscribe', 'getIdentity', 'unsubscribe'])
  expect(heard).toHaveLength(2)
})

it.each([
  [null, false, 'unauthenticated', true],
  [null, true, 'device-removed', false],
  [ALICE, true, 'authenticated', true],
])('identifies %s with a removal pending (%s) as %s', async (account, pending, status, offers) => {
  const { client, owner } = await openProgram(() => ({
    removalPending: () => pending,
    channels: createLogins().externalLogin.channels,
  }))
  await owner.switchAccount(account)

  const { capabilities, ...identity } = await client.getIdentity()

  expect(identity).toMatchObject({ status, session: { account } })
  expect(Object.values(capabilities).map(({ available }) => available)).toEqual([
    false,
    offers,
    false,
    offers,
  ])
})

it.each<[string, (request: { id: string }) => Promise<unknown>]>([
  ['ERR_IPC_TIMEOUT', () => new Promise(() => {})],
  ['ERR_IPC_RESPONSE', async () => ({ ok: true, id: 'other', value: null })],
  ['ERR_DESKTOP_STOPPED', async () => ({ ok: false, error: { code: 'ERR_DESKTOP_STOPPED' } })],
  ['carried away', () => Promise.reject(new Error('carried away'))],
])('fails with %s, and connects anew for the next call', async (message, answer) => {
  const { host } = await openDesktopIpc()
  const transport = openTransport(host(), 'application')
  let isDown = true
  const client = createDesktopClient(
    {
      ...transport,
      invoke: (request) => (isDown ? answer(request as { id: string }) : transport.invoke(request)),
    },
    50,
  )

  await expect(client.getIdentity()).rejects.toThrow(message)
  isDown = false
  await expect(client.getIdentity()).resolves.toMatchObject({ status: 'authenticated' })
})
