import { randomBytes } from 'node:crypto'
import { asRecord, groupAddr } from '@quorl/app-core/lib'
import { encodeMessage, type Message, MSG_TYPE } from '@quorl/app-core/lib/proto'
import type { ServiceNetwork } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import { bytesOf, createAttacker } from './attacker.ts'
import { connected, eventually, openNetwork, restart, signedIn } from './chats.ts'
import { startDoomable } from './doomable.ts'
import { found, groupsOf, join, type Member, memberOf, twoIn } from './groups.ts'

const KINDS = ['group', 'privacy'] as const

/** Somebody who sends again what the network keeps of a group, as if it were new. */
function repeaterOf(net: ServiceNetwork, { desk, groupId }: Member) {
  const attacker = createAttacker(net)
  const { wire } = groupsOf(desk).services
  const address = Buffer.from(groupAddr(bytesOf(groupId))).toString('hex')

  function stored(): Message[] {
    const { rows = [], reactions = new Map() } = net.state.logs.get(address) ?? {}
    return [...rows.map(({ json }) => json), ...[...reactions.values()].flat()].map((json) => {
      const { senderDeviceId, senderSeq } = asRecord(json.anchorMsgId)
      const device = Buffer.from(String(senderDeviceId ?? ''), 'base64')
      const anchorMsgId = { senderDeviceId: device, senderSeq: Number(senderSeq ?? 0) }
      return { ...wire.wireToGroupMessage(json), ...(device.length > 0 && { anchorMsgId }) }
    })
  }

  return {
    edits: () => stored().filter(({ messageType }) => messageType === MSG_TYPE.EDIT),
    reactions: () => stored().filter(({ messageType }) => messageType === MSG_TYPE.REACTION),
    texts: () =>
      stored().filter(({ messageType = 0 }) => [0, MSG_TYPE.GROUP_MESSAGE].includes(messageType)),

    /** Its author has signed what is in it, and in a normal group its number. */
    repeat(message: Message | undefined, senderSeq = message?.messageId?.senderSeq ?? 0): void {
      if (!message?.messageId) throw new Error('nobody has sent it')
      const now = Date.now()
      attacker.publish(
        encodeMessage({
          ...message,
          timestamp: now,
          serverTimestamp: undefined,
          hlc: { physicalTime: now, logicalCounter: 0 },
          messageHash: randomBytes(32),
          messageId: { ...message.messageId, senderSeq },
        }),
      )
    },
  }
}

const reactionsTo = (member: Member, text: string) =>
  Object.values(member.rows().find((row) => row.text === text)?.reactions ?? {}).flat()

it.each(KINDS)(
  'keeps in a group of the kind "%s" what its author has changed, whoever sends the earlier again',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob } = await twoIn(net, kind)
    const eve = repeaterOf(net, alice)
    const all = [alice, bob]
    const texts = ['I pay 1000']
    alice.write(texts[0])
    for (const member of all) await member.shows(...texts)
    await alice.edit('I pay 1000', 'I pay 100')
    await alice.edit('I pay 100', 'I pay nothing')
    for (const member of all) await member.shows('I pay nothing')
    await bob.react('I pay nothing', '👍')
    await eventually(() => expect(reactionsTo(alice, 'I pay nothing')).toEqual(['👍']))
    await bob.react('I pay nothing', '👍', false)
    for (const member of all) {
      await eventually(() => expect(reactionsTo(member, 'I pay nothing')).toEqual([]))
    }

    async function staysSo(members: readonly Member[], next: string): Promise<void> {
      eve.repeat(eve.edits()[0])
      eve.repeat(eve.reactions()[0])
      if (kind === 'privacy') {
        for (const repeat of [eve.edits()[0], eve.reactions()[0]]) eve.repeat(repeat, 9000)
        eve.repeat(eve.texts().at(-1), 9001)
      }
      members[0].write(next)
      texts.push(next)
      for (const member of members) {
        await member.shows('I pay nothing', ...texts.slice(1))
        await member.desk.core().messages.syncOffline({ afterCurrent: true })
        await member.shows('I pay nothing', ...texts.slice(1))
        expect(reactionsTo(member, 'I pay nothing')).toEqual([])
      }
    }
    await staysSo(all, 'now')
    const again = memberOf(await restart(net, bob.desk), bob.groupId)
    await connected(again.desk)
    await staysSo([alice, again], 'and later')
  },
)

it.each(KINDS)(
  'reads in a group of the kind "%s" the last edit, although it was away and hears the first one again',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob } = await twoIn(net, kind)
    const eve = repeaterOf(net, alice)
    alice.write('one')
    await bob.shows('one')
    const account = bob.desk.data().accountDid
    await bob.desk.stop()
    for (const [before, text] of [
      ['one', 'two'],
      ['two', 'three'],
    ]) {
      await alice.edit(before, text)
    }
    alice.write('next')
    await eventually(() => expect(alice.status()).toBe('sent'))

    const silent = net.faults.on({ path: '/v1/messages', account }, 'cut')
    const again = memberOf(await restart(net, bob.desk), bob.groupId)
    await connected(again.desk)
    const hears = (repeat: () => void, ...texts: string[]) =>
      eventually(() => {
        repeat()
        expect(again.texts()).toEqual(texts)
      })
    await hears(() => eve.repeat(eve.edits()[0]), 'two')
    if (kind === 'privacy') await hears(() => eve.repeat(eve.texts().at(-1), 9000), 'two', 'next')
    silent.lift()
    await again.desk.core().messages.syncOffline({ afterCurrent: true })
    await again.shows('three', 'next')
    await alice.edit('next', 'last')
    await again.shows('three', 'last')
  },
)

it.each(KINDS)(
  'takes in a group of the kind "%s" each edit of an author who goes from device to device',
  async (kind) => {
    const net = await openNetwork()
    const { desk: first, phone } = await signedIn(net)
    const { desk: second } = await signedIn(net, phone)
    const alice = await found(first, kind)
    const bob = await join(alice, (await signedIn(net)).desk, kind)
    const also = memberOf(second, alice.groupId)
    await eventually(() => expect(also.membership()).toBeDefined())
    await also.canWrite()
    const all = [alice, also, bob]
    alice.write('0')
    for (const member of all) await member.shows('0')
    for (const [at, author] of [alice, also, alice, also, also, alice].entries()) {
      await author.edit(`${at}`, `${at + 1}`)
      for (const member of all) await member.shows(`${at + 1}`)
    }
  },
)

it.each(KINDS)(
  'has each change in a group of the kind "%s", wherever a program dies that hears of it',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob } = await twoIn(net, kind)
    alice.write('0')
    await bob.shows('0')
    await bob.desk.stop()
    let program = await startDoomable(net, bob.desk, /^rows/)

    for (let writes = 0, hasDied = true; hasDied; writes++) {
      const hearing = memberOf(program.desk, bob.groupId)
      const text = `${writes + 1}`
      async function change(): Promise<void> {
        await alice.edit(`${writes}`, text)
        await alice.react(text, '👍', writes % 2 === 0)
      }
      let changes = Promise.resolve()
      hasDied = await program.dieDuring(writes, async (until) => {
        changes = change()
        await until(() => expect(hearing.texts()).toEqual([text]))
        await until(() => expect(reactionsTo(hearing, text)).toEqual(reactionsTo(alice, text)))
        await program.desk.data().messages.flushWrites()
      })
      await changes
      program = await startDoomable(net, program.desk, /^rows/)
      const back = memberOf(program.desk, bob.groupId)
      await back.shows(text)
      const place = [back.conversation()?.id ?? '', [back.idOf(text)]] as const
      await program.desk.data().actions.reconcile(...place, { cancelled: false })
      await eventually(() => expect(reactionsTo(back, text)).toEqual(reactionsTo(alice, text)))
    }
  },
)
