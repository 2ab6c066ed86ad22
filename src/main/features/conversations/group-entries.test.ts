/*
 * Checks a group's row in the list with two desks in one group: its preview, mention mark, member
 * count and draft. `twoIn` signs both in and joins them, then each test acts on one side and reads
 * the rows with `entryOf`. What takes time to arrive is awaited with `eventually`.
 */
import { frameMention, MENTION_ALL } from '@quorl/app-core/domains/message/chat/wire'
import { shortDid } from '@quorl/app-core/lib'
import { expect, it, vi } from 'vitest'
import { entryOf, eventually, openNetwork, signedIn } from '../../../../test/headless/chats.ts'
import { openGroup } from '../../../../test/headless/group-chat.ts'
import { found, groupsOf, join, type Kind, managementOf } from '../../../../test/headless/groups.ts'

vi.setConfig({ testTimeout: 120_000 })

async function twoIn(kind: Kind) {
  const net = await openNetwork()
  const [first, second] = [await signedIn(net), await signedIn(net)]
  const alice = await found(first.desk, kind)
  const bob = await join(alice, second.desk, kind)
  return { alice, bob, aliceDid: first.did }
}

it('says who has written last in a group, and whether somebody asks for the account', async () => {
  const { alice, bob, aliceDid } = await twoIn('group')
  alice.write(frameMention('@all dinner?', [{ did: MENTION_ALL, start: 0, end: 4 }]))
  const preview = { text: `${shortDid(aliceDid)}：@all dinner?` }
  await eventually(async () =>
    expect(await entryOf(bob.desk)).toMatchObject({ mentionedMe: true, preview }),
  )
  expect(await entryOf(alice.desk)).toMatchObject({ preview: { text: '我：@all dinner?' } })
  // Calling everybody does not mark the row of the one who wrote it.
  expect((await entryOf(alice.desk)).mentionedMe).toBeUndefined()

  bob.look()
  await eventually(async () => expect((await entryOf(bob.desk)).mentionedMe).toBeUndefined())
  const backwards = '\u202eAnn' // turns nothing around but itself
  await bob.desk.data().contacts.contacts.addContact(aliceDid, backwards)
  // The contact name replaces the short DID. The marks around it isolate its direction, so the
  // override inside ends before the colon.
  const named = { text: `\u2068${backwards}\u2069：@all dinner?` }
  await eventually(async () => expect(await entryOf(bob.desk)).toMatchObject({ preview: named }))
})

it('says of a privacy group how many are in it, and nothing of what they write', async () => {
  const { alice, bob } = await twoIn('privacy')
  // Here a member is mentioned by the signing key used in the group, not by the DID.
  const key = groupsOf(bob.desk).facts.mySignPub(bob.groupId) ?? ''
  alice.write(frameMention('@abcde dinner?', [{ did: key, start: 0, end: 6 }]))
  await eventually(async () => expect(await entryOf(bob.desk)).toMatchObject({ mentionedMe: true }))

  const { id: conversationId } = await entryOf(bob.desk)
  const session = bob.desk.session()
  await bob.desk.conversations.perform({ action: 'refresh-profile', session, conversationId })
  // The message has arrived, as the mention mark showed above, and still there is no preview.
  expect(await entryOf(bob.desk)).toMatchObject({ privacyMemberCount: 2, preview: null })

  // Alice does not ask for the count. Subscribing is enough, because it starts the watch on the
  // group list.
  await alice.desk.conversations.subscribe(() => {})
  await eventually(async () =>
    expect(await entryOf(alice.desk)).toMatchObject({ privacyMemberCount: 2 }),
  )
})

it('shows no draft of somebody who was removed, until they are back', async () => {
  const { alice, bob } = await twoIn('group')
  const manage = managementOf(alice, 'group')
  // Called without a text, it waits until the row shows no draft.
  const shows = (draftText?: string) =>
    eventually(async () => expect((await entryOf(bob.desk)).draftText).toBe(draftText))
  const chat = await openGroup(bob)
  await chat.run({ action: 'set-text', text: 'I think' })
  await shows('I think')
  await manage.remove(bob)
  await shows(undefined)
  // Nothing is typed again after this, so the draft must have been kept while it was not shown.
  await manage.add(bob.desk.data().accountDid)
  await shows('I think')
})
