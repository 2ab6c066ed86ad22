import { CallMediaType, CallResult, type CallTerminal } from '@quorl/protocol-ts'
import { expect, it } from 'vitest'
import { ended } from './call-ends.ts'
import { chatWith, entryOf, eventually, listOf, openNetwork, restart, signedIn } from './chats.ts'
import type { Desk } from './desk.ts'

const tell = (desk: Desk, did: string, terminal: CallTerminal): Promise<number> =>
  desk.signaling().terminal(did, terminal)

/** Two installations of one account, and somebody who calls it. */
async function twoDesks() {
  const net = await openNetwork()
  const { desk, phone, did } = await signedIn(net)
  const { desk: other } = await signedIn(net, phone)
  const { desk: peer, did: peerDid } = await signedIn(net)
  return { net, did, desk, other, peer, peerDid }
}

const callsIn = async (desk: Desk, peerDid: string) =>
  (await (await chatWith(desk, peerDid)).rows()).map(({ body, fromMe }) =>
    body.kind === 'call' ? `${fromMe ? 'to' : 'from'} peer: ${body.result}` : body.kind,
  )

const previews = async (desk: Desk) => (await listOf(desk)).map(({ preview }) => preview?.text)

it('shows each call once, live or pulled, whoever tells of it', async () => {
  const { net, did, desk, other, peer, peerDid } = await twoDesks()
  const { CALL_RESULT_ANSWERED, CALL_RESULT_FAILED } = CallResult
  const missed = ended(peerDid)
  await tell(peer, did, missed)
  for (const each of [desk, other]) {
    await eventually(async () =>
      expect(await entryOf(each)).toMatchObject({
        unread: 1,
        preview: { text: '语音通话 · 未接来电' },
      }),
    )
  }
  await other.stop()
  await tell(desk, peerDid, missed)
  const endedAtMs = BigInt(Date.now())
  const talk = ended(did, {
    result: CALL_RESULT_ANSWERED,
    mediaType: CallMediaType.CALL_MEDIA_TYPE_VIDEO,
    endedAtMs,
    connectedAtMs: endedAtMs - 65_000n,
    durationMs: 65_000n,
  })
  await tell(peer, did, talk)
  await tell(peer, did, talk)
  await tell(peer, did, ended(did, { result: CALL_RESULT_FAILED }))

  const again = await restart(net, other)
  for (const each of [desk, again]) {
    await eventually(async () =>
      expect(await callsIn(each, peerDid)).toEqual([
        'from peer: missed',
        'to peer: answered',
        'to peer: failed',
      ]),
    )
    expect(await previews(each)).toEqual(['语音通话 · 呼叫失败'])
  }
  expect(await callsIn(peer, did)).toEqual(['to peer: missed'])
})

it('leaves out what the user has deleted, whichever device tells of the call later', async () => {
  const { did, desk, other, peer, peerDid } = await twoDesks()
  const [first, second, last] = [ended(peerDid), ended(peerDid), ended(peerDid)]
  const { messages } = desk.core()
  const shows = (...calls: CallTerminal[]) =>
    eventually(() =>
      expect(messages.snapshot().flatMap((each) => each.messages.map(({ id }) => id))).toEqual(
        calls.map(({ meetingId }) => `call:${meetingId}`),
      ),
    )
  await tell(peer, did, first)
  await tell(peer, did, second)
  await shows(first, second)
  const { conversationId, run } = await chatWith(desk, peerDid)
  await run({ action: 'delete-local', messageId: `call:${first.meetingId}` })
  await shows(second)
  const session = desk.session()
  await desk.conversations.perform({ action: 'delete', session, conversationId })
  await shows()

  for (const call of [first, second, last]) await tell(other, peerDid, call)
  await shows(last)
})

it('takes word of calls from whom it takes calls, and none that makes no sense', async () => {
  const net = await openNetwork()
  const phone = net.phone.createAccount()
  const { did } = phone
  const account = net.state.accounts.get(did)
  if (account) account.privacy = { ...account.privacy, whoCanCall: 'PRIVACY_SCOPE_CONTACTS' }
  const { desk: blocked, did: blockedDid } = await signedIn(net)
  const { desk: stranger, did: strangerDid } = await signedIn(net)
  const { desk: friend, did: friendDid } = await signedIn(net)
  net.phone.addContact(phone, friendDid)
  net.phone.block(phone, blockedDid)
  const { desk } = await signedIn(net, phone)
  const { contacts } = desk.data().contacts ?? {}
  const known = () => contacts.getContacts().map((contact) => contact.did)
  await eventually(() => expect(known()).toContain(friendDid))

  for (const caller of [blockedDid, did]) await tell(blocked, did, ended(caller))
  await tell(stranger, did, ended(strangerDid))
  await tell(friend, did, ended(friendDid, { durationMs: 5n }))
  await tell(friend, did, ended(strangerDid))
  await tell(friend, did, ended(friendDid, { mediaType: 0 }))
  await tell(friend, did, ended(friendDid))
  await eventually(async () => expect(await previews(desk)).toEqual(['语音通话 · 未接来电']))
  expect(await callsIn(desk, friendDid)).toEqual(['from peer: missed'])
  expect(desk.core().messages.conversationDids()).toEqual([friendDid])
})

it('keeps a chat usable in which a call ends in the year 3000', async () => {
  const { did, desk, peer, peerDid } = await twoDesks()
  await tell(peer, did, ended(peerDid, { endedAtMs: BigInt(Date.UTC(3000, 0)) }))
  await eventually(async () => expect(await callsIn(desk, peerDid)).toHaveLength(1))
  await (await chatWith(desk, peerDid)).look()
  desk.core().messages.markRead(desk.core().messages.addConversation(peerDid))
  desk.core().messages.setActiveConversation(null)
  await (await chatWith(peer, did)).write('hello')
  await eventually(async () =>
    expect(await entryOf(desk)).toMatchObject({ unread: 1, preview: { text: 'hello' } }),
  )
})
