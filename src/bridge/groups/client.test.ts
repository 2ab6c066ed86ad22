/*
 * Checks which requests the group clients send, using a transport that answers everything with
 * success. It numbers its answers h1, h2 and so on, so the expected requests show which opening a
 * later call builds on. One test covers media and the other mentions, and both begin without an
 * open chat, where the call has to fail.
 */
import { expect, it } from 'vitest'
import type { Transport } from '../clients/transport.ts'
import { createGroupsClients } from './client.ts'

const session = { account: 'did:vq:a', generation: 1 }
const scope = { session, conversationId: 'g1' }
const stale = { ok: false, error: { code: 'ERR_STALE_SESSION' } }

/** Opens a flow for everybody who asks, and writes down what is asked. */
function openClients() {
  const asked: unknown[][] = []
  let opened = 0
  const open = (channel: string): Transport => ({
    async invoke(request) {
      asked.push([channel, request])
      return { ok: true, value: `h${++opened}` }
    },
    listen: () => () => {},
  })
  const { groups, management } = createGroupsClients(open, () => 'de-AT')
  // Taking the log also empties it, so an expectation sees only what was asked since the last
  // call.
  return { groups, management, since: () => asked.splice(0) }
}

it('opens the media of a group through the chat that is open', async () => {
  const { groups, management, since } = openClients()
  expect(await management.media(scope)).toEqual(stale)
  // The refusal comes from the client alone, before anything reaches the transport.
  expect(since()).toEqual([])

  // Opened one after the other, so the first chat gets h1 and the second h2.
  const [first, second] = [await groups.chat(scope), await groups.chat(scope)]
  if (!first.ok || !second.ok) throw new Error('No chat')
  expect(since()).toEqual(Array(2).fill(['group-chat', { op: 'open', scope, language: 'de-AT' }]))
  // The later one stays, although the earlier one is closed now.
  first.value.close()
  // Drops whatever closing the first chat sent, so that only the media request is compared below.
  since()
  const media = await management.media(scope)

  expect(media).toMatchObject({ ok: true, value: { scope } })
  expect(since()).toEqual([
    ['group-media', { op: 'open', input: { ...scope, threadHandle: 'h2' } }],
  ])
  second.value.close()
  const elsewhere = { ...scope, session: { ...session, generation: 2 } }
  // By now no chat is open under either generation, so both scopes are refused.
  expect([await management.media(scope), await management.media(elsewhere)]).toEqual([stale, stale])
})

it('asks for mentions under the lease of the open chat', async () => {
  const { groups, management, since } = openClients()
  expect(await management.mentions(scope)).toEqual(stale)
  await groups.chat(scope)
  since()

  // The chat took h1, so this lease is h2, and the requests below carry both.
  const lease = await management.mentions(scope)
  if (!lease.ok) throw new Error('No lease')
  await lease.value.fromAuthor({ senderKey: 's' })
  lease.value.close()

  expect(since()).toEqual([
    ['group-chat', { op: 'open-mentions', handle: 'h1' }],
    ['group-chat', { op: 'from-author', handle: 'h1', lease: 'h2', input: { senderKey: 's' } }],
    ['group-chat', { op: 'close-mentions', handle: 'h1', lease: 'h2' }],
  ])
})
