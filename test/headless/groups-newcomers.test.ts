import { expect, it } from 'vitest'
import { allSignedIn, eventually, openNetwork } from './chats.ts'
import { openGroup } from './group-chat.ts'
import {
  agree,
  cardOf,
  enterBy,
  found,
  join,
  type Kind,
  keysOf,
  type Member,
  managementOf,
} from './groups.ts'

/** Everybody has the group on the screen, and writes as soon as whoever has joined last can read. */
async function allAreHeard(round: string, members: readonly Member[], newcomer: Member) {
  const chats = await Promise.all(members.map(openGroup))
  await eventually(async () => expect(await keysOf(newcomer)).not.toEqual([]))
  const texts = members.flatMap((_, at) => [`${round} ${at}: one`, `${round} ${at}: two`])
  const sending = chats.map(async ({ write }, at) => {
    for (const text of texts.slice(2 * at, 2 * at + 2)) await write(text)
  })
  await Promise.all(sending)
  for (const member of members) {
    await eventually(() => expect(member.texts()).toEqual(expect.arrayContaining(texts)))
  }
}

it.each(['group', 'privacy'] as const)(
  'tells whoever comes by a card to a group of the kind "%s" all that is said from then on',
  async (kind: Kind) => {
    const [owner, ...others] = await allSignedIn(await openNetwork(), 5)
    const alice = await found(owner.desk, kind)
    const members = [alice]
    for (const { desk } of others) members.push(await join(alice, desk, kind))
    const [, bob, ...rest] = members
    await agree(...members)
    await allAreHeard('first', members, bob)

    const card = await cardOf(alice, kind)
    await managementOf(bob, kind).leave()
    await enterBy(card, bob.desk)
    await allAreHeard('back', members, bob)

    await managementOf(bob, kind).leave()
    await alice.desk.stop()
    await enterBy(card, bob.desk)
    await allAreHeard('without the owner', [bob, ...rest], bob)
  },
  180_000,
)
