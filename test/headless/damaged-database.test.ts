/*
 * Cuts the database file of a stopped program in half and follows its account through the next
 * sign-in. What was sent meanwhile has to arrive, and the contact has to return.
 */
import { readdirSync, statSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { didKey } from '@quorl/app-core/lib'
import { expect, it } from 'vitest'
import { aliceAndBob, chatWith, connected, eventually, restart } from './chats.ts'
import { found, join as joinGroup, memberOf } from './groups.ts'

it.each([
  ['after it has signed out', true],
  ['once more', false],
])('is replaced as its account signs in %s, and they go on', async (_, isOut) => {
  const { net, alice, bob } = await aliceAndBob()
  await alice.desk.data().contacts?.contacts.addContact(bob.did, 'Bobby')
  const group = await found(alice.desk, 'group')
  const bobInGroup = await joinGroup(group, bob.desk, 'group')
  await alice.desk.stop()
  const { databases } = alice.desk.disk
  const file = join(databases, `kestro-${didKey(alice.did)}.db`)
  // The program has stopped by now, so nothing has the file open or writes the lost half again.
  truncateSync(file, statSync(file).size / 2)
  await bob.chat.write('while you were away')
  bobInGroup.write('in the group too')

  const desk = await restart(net, alice.desk)
  expect(desk.data().loadError).toBe('ERR_STORAGE_CORRUPT')
  if (isOut) await desk.login.signOut(desk.identity)
  await desk.enroll(alice.phone)
  await connected(desk)
  await memberOf(desk, group.groupId).shows('in the group too')
  const chat = await chatWith(desk, bob.did)
  await chat.write('here I am')
  await eventually(async () =>
    expect(await bob.chat.texts()).toEqual(['hello', 'while you were away', 'here I am']),
  )
  // Alice's own 'hello' is gone from her side, though Bob's chat still shows it.
  expect(await chat.texts()).toEqual(['while you were away', 'here I am'])
  expect(desk.data().contacts?.contacts.getContacts()).toMatchObject([{ remark: 'Bobby' }])

  // The damaged file is still on the disk after another account has signed in; removing Alice's
  // identity takes away every file that bears her key.
  await desk.enroll(net.phone.createAccount())
  expect(readdirSync(databases).join()).toContain(`${didKey(alice.did)}-damaged`)
  await desk.login.accounts.removeIdentity(alice.did)
  expect(readdirSync(databases).join()).not.toContain(didKey(alice.did))
})
