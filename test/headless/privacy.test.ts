import { expect, it } from 'vitest'
import { createAttacker, victimOf } from './attacker.ts'
import { aliceAndBob, eventually, listOf, openNetwork, signedIn, skipTime } from './chats.ts'

it.each([
  ['says so', true, 0],
  ['says nothing, before the user is back', false, 0],
  ['says nothing, long before the user is back', false, 60_000],
])('tells nobody "read" any more once the phone hides it and %s', async (_, isAnnounced, away) => {
  const { net, alice, bob } = await aliceAndBob()
  await bob.chat.look()
  await eventually(async () => expect(await alice.chat.statuses()).toEqual(['read']))

  if (!isAnnounced) bob.desk.window.turn(false)
  const reads = net.faults.on({ path: '/v1/privacy/get' }, { before() {} })
  net.phone.setPrivacy(bob.phone, { hideReadReceipt: true }, isAnnounced)
  if (isAnnounced) await eventually(() => expect(reads.hits).toBeGreaterThan(0))
  await alice.chat.write('seen?')
  if (away) skipTime(away)
  bob.desk.window.turn(true)
  await eventually(async () => expect(await bob.chat.texts()).toEqual(['hello', 'seen?']))
  // Receipts come in the order in which they were sent.
  await alice.chat.write('bye')
  await eventually(async () => {
    const statuses = await alice.chat.statuses()
    expect(statuses.filter((status) => status === 'sending' || status === 'sent')).toEqual([])
  })

  expect(await alice.chat.statuses()).toEqual(['read', 'delivered', 'delivered'])
})

it("takes a stranger's text as soon as the phone lets anybody write, although it says nothing", async () => {
  const net = await openNetwork()
  const phone = net.phone.createAccount()
  net.phone.setPrivacy(phone, { whoCanMsg: 'PRIVACY_SCOPE_CONTACTS' })
  const { desk, did } = await signedIn(net, phone)
  const stranger = createAttacker(net)
  const line = stranger.lineTo(victimOf(net, did))

  net.phone.setPrivacy(phone, { whoCanMsg: 'PRIVACY_SCOPE_ANYONE' }, false)
  stranger.publish(line.seal('may I?'))
  await eventually(async () => {
    expect((await listOf(desk)).map(({ preview }) => preview?.text)).toEqual(['may I?'])
  })
})
