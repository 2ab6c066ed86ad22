/*
 * Runs a bound client on a fake transport that records its requests and keeps its listeners, then
 * checks which events get through and how requests are addressed.
 */
import { expect, it } from 'vitest'
import type { AccountsEvent } from './accounts.ts'
import { createAccountsBinder } from './client.ts'

const session = { account: 'did:vq:a', generation: 1 }
const event = { session, area: 'pair', target: 't1', change: 'mine' } as const

it('keeps apart what is for another session, area or account', async () => {
  const asked: unknown[] = []
  const listeners: ((event: AccountsEvent) => void)[] = []
  const bind = createAccountsBinder(
    {
      async invoke(request) {
        asked.push(request)
        return { ok: true }
      },
      listen(listener) {
        listeners.push(listener as (event: unknown) => void)
        return () => {}
      },
    },
    { google: { available: true }, apple: { available: true }, wallet: { available: true } },
  )
  const { addIdentity, execute } = bind(session, 't1')
  const heard: unknown[] = []
  await addIdentity.pairLogin.subscribe((change) => heard.push(change))
  await execute({ requestId: 'r1', command: { action: 'refresh' } })

  // Each entry differs from the matching event in one respect only, so every condition of the
  // filter is tested by itself. The empty object added below leaves the event as it is.
  const others = [
    { session: { ...session, generation: 2 } },
    { area: 'external' },
    { target: 't2' },
  ]
  for (const other of [...others, {}]) {
    for (const listener of listeners) listener({ ...event, ...other } as AccountsEvent)
  }

  // Exactly one of the four events may arrive.
  expect(heard).toEqual(['mine'])
  // The account command goes out without a target, although the client was bound to `t1`.
  expect(asked).toEqual([
    { session, area: 'pair', target: 't1', request: { operation: 'subscribe' } },
    {
      session,
      area: 'accounts',
      request: { operation: 'execute', requestId: 'r1', command: { action: 'refresh' } },
    },
  ])
})
