/*
 * Drives the two login servers through the page's own clients, over an IPC host set up for tests,
 * with recorders in place of the real logins. openProgram builds the whole chain anew for each
 * test, so the shared log starts empty. Most checks compare that log line by line, because what
 * matters is which login was asked to do what, and in which order.
 */
import { expect, it, vi } from 'vitest'
import { openTransport } from '../../../bridge/clients/transport.ts'
import { createExternalLoginClient } from '../../../bridge/login/external-login-client.ts'
import { createPairLoginClient } from '../../../bridge/login/pair-login-client.ts'
import { openDesktopIpc } from '../../ipc/testing/desktop.ts'
import { ALICE } from '../../ipc/testing/owner.ts'
import { createLoginFeature } from './login-servers.ts'
import { createLogins } from './testing/logins.ts'

/**
 * Both options describe what forbids a login: an account that is signed in, or a removal still to
 * be confirmed.
 */
async function openProgram({ account = null as string | null, removalPending = false } = {}) {
  const logins = createLogins()
  const program = await openDesktopIpc((owner) => ({
    features: [createLoginFeature({ ...logins, owner, removalPending: () => removalPending })],
  }))
  await program.owner.switchAccount(account)
  const host = program.host()
  const external = createExternalLoginClient(
    openTransport(host, 'external-login'),
    logins.externalLogin.channels,
  )
  const pair = createPairLoginClient(openTransport(host, 'pair-login'), { available: true })
  return { ...program, ...logins, external, pair }
}

it('ends one way to sign in before the other starts', async () => {
  const { external, pair, log } = await openProgram()

  await external.start({ channel: 'google' })
  expect(await pair.start()).toEqual({ ok: true, value: { attemptId: 'a1' } })

  const expected = [
    'pair leave',
    'external start',
    'external reset',
    'external drain',
    'pair start',
  ]
  expect(log).toEqual(expected)
})

it('begins only what was chosen last, however long the way before it takes to end', async () => {
  const { external, pairLogin, log } = await openProgram()
  const leaving = Promise.withResolvers<void>()
  // Only the first departure hangs. The mock stands in for the recorder there, so this call leaves
  // no "pair leave" in the log.
  vi.spyOn(pairLogin, 'leaveForExternal').mockReturnValueOnce(leaving.promise)

  const google = external.start({ channel: 'google' })
  expect(await external.start({ channel: 'wallet' })).toMatchObject({ ok: true })
  leaving.resolve()

  // Google drew choice 1 and the wallet choice 2. When Google's wait ends, 1 is no longer the
  // last, so its flow is never started and the log holds the wallet's two lines only.
  expect(await google).toEqual({ ok: false, error: { code: 'ERR_STALE_ATTEMPT' } })
  expect(log).toEqual(['pair leave', 'external start'])
})

it.each([
  ['an account is signed in', { account: ALICE }, 'ERR_STALE_SESSION', 'ERR_PAIR_ATTEMPT'],
  [
    'a removal waits to be confirmed',
    { removalPending: true },
    'ERR_STALE_SESSION',
    'ERR_PAIR_ALREADY_AUTHENTICATED',
  ],
])('starts no login while %s', async (_, options, externalCode, pairCode) => {
  const { external, pair, log } = await openProgram(options)

  expect(await external.start({ channel: 'google' })).toMatchObject({
    error: { code: externalCode },
  })
  // With an account signed in, the request reaches the recorder, whose cancel throws
  // ERR_PAIR_ATTEMPT. With a removal pending, the parsing refuses it first, hence the other code.
  expect(await pair.cancel('a1')).toMatchObject({ error: { code: pairCode } })
  expect(log).toEqual([])
})

it('tells the page of an external login, newest last, until the window is gone', async () => {
  const { external, publish, page, listeners, ipc } = await openProgram()
  const heard: number[] = []
  await external.subscribe((change) => {
    if (change.kind === 'snapshot') heard.push(change.snapshot.revision)
  })

  publish()
  page.emit('destroyed')
  await ipc.drainAccounts()

  // The recorder raises its revision on every read, so 1 is the first read and 2 the one made by
  // publish.
  expect(heard).toEqual([1, 2])
  expect(listeners.size).toBe(0)
})

it('has one subscription for all listeners of the page, which ends with the last', async () => {
  const { pair, log } = await openProgram()
  const heard: string[] = []
  const listen = (name: string) => pair.subscribe(({ kind }) => heard.push(`${name} ${kind}`))

  const stopFirst = await listen('first')
  const stopSecond = await listen('second')
  stopFirst()
  // Stopping twice must count once, or the second listener would lose its subscription too.
  stopFirst()
  await listen('third')
  stopSecond()

  // Each newcomer renews the one subscription, and its opening snapshot goes to whoever listens by
  // then: first alone, then first and second, then second and third.
  expect(heard).toEqual([
    'first snapshot',
    'first snapshot',
    'second snapshot',
    'second snapshot',
    'third snapshot',
  ])
  expect(log).toEqual([
    'pair subscribe',
    'pair release',
    'pair subscribe',
    'pair release',
    'pair subscribe',
  ])
})
