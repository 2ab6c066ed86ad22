/*
 * Checks, with the real transport over fake relays, that two views of one shared connection end
 * separately: the account's disconnect drops the common connection, which comes back for the
 * code's listener alone.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import {
  createWakuTransport,
  type WakuConnectionEvents,
} from '../../../../packages/platform-desktop/src/waku/transport.ts'
import { createSharedConnection } from './shared-connection.ts'

/** Relays that take everything; the test has them send. */
function setUp() {
  // One entry for each connection made, so its length counts reconnects and its last entry is the
  // current one.
  const relays: WakuConnectionEvents[] = []
  const idle = async () => {}
  const transport = createWakuTransport((events) => {
    relays.push(events)
    return { start: idle, stop: idle, publish: idle, subscribe: idle, unsubscribe: idle }
  })
  const connection = createSharedConnection(transport, () => {})
  onTestFinished(connection.close)
  const send = (topic: string) => relays.at(-1)?.message(topic, new Uint8Array([1]))
  return { ...connection, transport, relays, send }
}

it('ends all that an account hears and says as it disconnects, and nothing of a sign-in code', async () => {
  const { forAccount, forListener, transport, relays, send } = setUp()
  const [account, code] = [forAccount(), forListener()]
  const heard = { account: vi.fn(), code: vi.fn() }
  account.subscribe('account', heard.account)
  const stop = code.subscribe('code', heard.code)
  await account.connect()

  await account.disconnect()
  // Disconnecting does not wait for the reconnect that the code's listener sets off, hence the
  // polling; messages sent sooner would enter through the old connection.
  await vi.waitFor(() => expect([transport.state, relays.length]).toEqual(['connected', 2]))
  send('account')
  send('code')
  expect([heard.account, heard.code].map(({ mock }) => mock.calls.length)).toEqual([0, 1])
  // The shared transport is connected again here, yet the account's own view stays closed until it
  // connects itself.
  expect(account.state).toBe('closed')
  await expect(account.publish('topic', new Uint8Array([1]))).rejects.toThrow('NOT_CONNECTED')

  stop()
  send('code')
  expect(heard.code).toHaveBeenCalledOnce()
  await account.connect()
  await account.publish('topic', new Uint8Array([1]))
})
