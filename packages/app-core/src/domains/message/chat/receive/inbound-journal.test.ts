/*
 * Checks that an opened message stays in the journal until the timeline has it, and when the
 * journal gives it up instead. Alice's installation sends, and Bob's either hears the payload live
 * or pulls the conversation, which also replays what its journal still holds. The cases then
 * compare the journal's rows with what is shown or logged as missing. Trouble is staged by mocking
 * the host's merge or by flipping switches in Bob's state.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { UNKNOWN_MSG_TYPE } from '../../../../gateways/index.ts'
import { decodeMessage, MSG_TYPE } from '../../../../lib/proto/index.ts'
import { envelopeFromMessage } from './parsed-message.ts'
import { start } from './testing/installation.ts'
import { aliceAndBob, quiet } from './testing/scenes.ts'

beforeEach(quiet)

it('shows as missing what the timeline refuses three times', async () => {
  const { alice, bob, a, b } = await aliceAndBob()
  const merge = vi.spyOn(b.host, 'mergeDecrypted').mockRejectedValue(new Error('no such thing'))
  await b.hear(await a.send(bob, 'hello'))
  const [{ id }] = await b.journal.listByPeer(alice)
  await b.pullPeer(alice)
  await b.pullPeer(alice)
  expect([merge.mock.calls.length, b.log.missing]).toEqual([3, []])
  // Hearing and two pulls made three tries, which is MERGE_MAX. This pull gives the row up before
  // merging, so the call count stays at 3.
  await b.pullPeer(alice)
  expect([merge.mock.calls.length, b.log.missing]).toEqual([3, [id]])
  expect(await b.journal.listByPeer(alice)).toEqual([])
})

it('keeps an edit for a day where its text takes long to come', async () => {
  const { alice, bob, a, b } = await aliceAndBob()
  const merge = vi.spyOn(b.host, 'mergeDecrypted').mockRejectedValue(new Error('no text yet'))
  await b.hear(await a.send(bob, 'changed', { messageType: MSG_TYPE.EDIT }))
  for (let pull = 0; pull < 9; pull++) await b.pullPeer(alice)
  // One try on hearing and nine on the pulls. An edit passes the limit of three and still keeps
  // its row, because it is younger than a day.
  expect([merge.mock.calls.length, await b.journal.listByPeer(alice)]).toMatchObject([10, [{}]])

  b.deps.now = () => Date.now() + 24 * 3_600_000
  await b.pullPeer(alice)
  expect(await b.journal.listByPeer(alice)).toEqual([])
})

it('goes on trying only the latest of hundreds of edits whose texts never come', async () => {
  const { alice, bob, a, b } = await aliceAndBob()
  vi.spyOn(b.host, 'mergeDecrypted').mockRejectedValue(new Error('no text yet'))
  const edits: string[] = []
  for (let n = 0; n < 250; n++) {
    await b.hear(await a.send(bob, 'changed', { messageType: MSG_TYPE.EDIT }))
    // The ids of the 50 oldest edits, which are the ones that must go.
    if (n === 49) edits.push(...(await b.journal.listByPeer(alice)).map(({ id }) => id))
  }
  // Hearing left one failure per edit, and two replays bring that to three. The third finds 250
  // over the limit, lets the last 200 wait and drops the first 50.
  for (let pull = 0; pull < 3; pull++) await b.inbox.replayDecrypted(alice, b.deps)
  const kept = (await b.journal.listByPeer(alice)).map(({ id }) => id)
  expect([kept.length, kept.filter((id) => edits.includes(id))]).toEqual([200, []])
})

it.each([
  ['the timeline has not loaded', 'isPersistReady'],
  ['another account has come', 'isCurrent'],
  ['nobody knows who is blocked', 'mayReceive'],
] as const)('keeps messages for later while %s', async (_, condition) => {
  const { alice, bob, a, b } = await aliceAndBob()
  const sent = [await a.send(bob, '1'), await a.send(bob, '2')]
  b.state[condition] = false
  for (const payload of sent) await b.hear(payload)
  b.state[condition] = true
  await b.pullPeer(alice)
  // Only the last two count: while the timeline loads, messages are merged on arrival too, but not
  // settled, so the pull merges them again.
  expect(b.log.merged.slice(-2)).toEqual(['1', '2'])
  expect(await b.shown(alice)).toEqual(['1', '2'])
  expect(await b.journal.listByPeer(alice)).toEqual([])
})

it('keeps a message until the timeline has written its row', async () => {
  const { alice, bob, a, b } = await aliceAndBob()
  b.state.isWritten = false
  await b.hear(await a.send(bob, '1'))
  // The merge succeeds again, but an unsuccessful flush ends the settling before the row is
  // deleted.
  await b.pullPeer(alice)
  expect(await b.journal.listByPeer(alice)).toHaveLength(1)
  b.state.isWritten = true
  await b.pullPeer(alice)
  expect(await b.journal.listByPeer(alice)).toEqual([])
})

it('keeps a message while another batch holds up the rows of the timeline', async () => {
  const { alice, bob, a, b } = await aliceAndBob()
  const { promise: slow, resolve: goOn } = Promise.withResolvers<void>()
  const merge = vi.spyOn(b.host, 'mergeDecrypted').mockReturnValueOnce(slow)
  // Sent but not heard, so that the pull brings both together: a single message would open no
  // batch.
  for (const text of '12') await a.send(bob, text)
  const pull = b.pullPeer(alice)
  await vi.waitFor(() => expect(merge).toHaveBeenCalled())

  await b.hear(await a.send(bob, '3'))
  // The third message is merged, but its settlement waits until no batch is open, so its row stays
  // beside the other two.
  expect([await b.shown(alice), (await b.journal.listByPeer(alice)).length]).toEqual([[], 3])
  goOn()
  await pull
  expect(await b.journal.listByPeer(alice)).toEqual([])
})

it('does not take a message of an unknown type for a text when it replays it', async () => {
  const { alice, bob, a, b } = await aliceAndBob()
  const sent = envelopeFromMessage(decodeMessage(await a.send(bob, 'of a later version')))
  await b.receiveBatch(b.deps, [{ ...sent, messageType: UNKNOWN_MSG_TYPE }])
  const [replayed] = await b.inbox.replayDecrypted(alice, b.deps)
  // The type comes from the journal's row, not from decoding the stored bytes.
  expect(replayed.messageType).toBe(UNKNOWN_MSG_TYPE)
})

it('answers a request for a key once, although a replay has it too', async () => {
  const { bob, a, b } = await aliceAndBob()
  const merge = vi.spyOn(b.host, 'mergeDecrypted')
  await b.hear(await a.send(bob, 'which key?', { messageType: MSG_TYPE.GROUP_KEY_REQ }))
  const [[request]] = merge.mock.calls
  await Promise.all([
    b.inbox.mergeGuarded(b.deps, [request]),
    b.inbox.mergeGuarded(b.deps, [request]),
  ])
  // One call from hearing, and one shared by the two overlapping merges. The shared promise is
  // forgotten once no merge runs, so the first call does not answer for the later ones.
  expect(merge).toHaveBeenCalledTimes(2)
})

it('does not miss a text that the user has deleted just after the program had died', async () => {
  const { world, alice, bob, a, b, bobsDisk } = await aliceAndBob()
  b.state.isWritten = false
  // The journal has the text, but the session's progress is never saved, as if the program had
  // stopped in between.
  for (const save of ['saveChainProgress', 'savePeerSeq'] as const) {
    vi.spyOn(b.deps.sessions, save).mockRejectedValue(new Error('it has died'))
  }
  await b.hear(await a.send(bob, '1'))

  const again = await start(world, bobsDisk)
  await again.inbox.replayDecrypted(alice, again.deps)
  expect(await again.shown(alice)).toEqual(['1'])
  // Now neither timeline nor journal has a row for the message. Only the running journal's memory
  // of what it replayed marks the pulled copy, which no longer opens, as dealt with and not lost.
  await bobsDisk.db.runAsync('DELETE FROM message')
  for (let pull = 0; pull < 9; pull++) await again.pullPeer(alice)
  expect([again.log.missing, await again.journal.listByPeer(alice)]).toEqual([[], []])
})
