import { setTimeout as wait } from 'node:timers/promises'
import { messageStateOf } from '@quorl/app-core/api'
import { PERMANENT_UNTIL } from '@quorl/app-core/domains/group'
import type { Fault, ServiceNetwork } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import {
  allSignedIn,
  connected,
  eventually,
  openNetwork,
  restart,
  signedIn,
  skipTime,
} from './chats.ts'
import { startDesk } from './desk.ts'
import { startDoomable } from './doomable.ts'
import {
  agree,
  enter,
  found,
  groupsOf,
  join,
  type Member,
  managementOf,
  memberOf,
  threeIn,
  twoIn,
} from './groups.ts'
import { createClock, createMachine } from './machine.ts'

/** Before a text that was cut off is sent again. */
const OUTBOX_PAUSE_MS = 10_000
const KINDS = ['group', 'privacy'] as const
const SLOW_DISK_MS = 500

/** Once a text has left, its number and row are known; before that, only this process knows it. */
const OF_TEXTS = /^(rows|chat\.(seq|cursor)|publish)/
const OF_MEMBERSHIP = /^(rows|privgk)/

/** The next text leaves twice: its writer learns of the first time from neither the relay nor the group. */
function loseNextAnswer(net: ServiceNetwork, { desk, groupId: group }: Member): Fault {
  const account = desk.data().accountDid
  net.faults.on({ push: true, group, times: 1 }, 'cut-after-applying')
  return net.faults.on({ deliver: true, group, account }, 'drop')
}

it.each(KINDS)(
  'has each text of a group of the kind "%s" once, wherever a program dies',
  async (kind) => {
    const net = await openNetwork()
    const [{ desk: first }, { desk: second }] = [await signedIn(net), await signedIn(net)]
    const alice = await found(first, kind)
    const { groupId } = await join(alice, second, kind)
    const expected: string[] = []
    await second.stop()
    let program = await startDoomable(net, second, OF_TEXTS)

    for (let writes = 0, hasDied = true; hasDied; writes++) {
      const bob = memberOf(program.desk, groupId)
      await groupsOf(program.desk).ready()
      const texts = [`to bob ${writes}`, `from bob ${writes}`]
      hasDied = await program.dieDuring(writes, async (until) => {
        alice.write(texts[0])
        await until(() => expect(bob.texts()).toContain(texts[0]))
        bob.write(texts[1])
        await until(() => expect(bob.status()).toBe('sent'))
        await program.desk.data().messages.flushWrites()
      })

      program = await startDoomable(net, program.desk, OF_TEXTS)
      const back = memberOf(program.desk, groupId)
      await eventually(() => expect(back.texts()).toContain(texts[0]))
      const { messages } = program.desk.core()
      await messages.resumeOutbox() // until then, a text that was never queued looks as if it left
      // What was never stored is the user's to write again.
      const own = back.rows().find(({ text }) => text === texts[1])
      expected.push(texts[0], ...(own ? [texts[1]] : []))
      if (own?.status === 'failed') await messages.resend(back.conversation()?.id ?? '', own.id)
      skipTime(OUTBOX_PAUSE_MS)
      await messages.resumeOutbox()
      await alice.shows(...expected)
      await messages.loadOlderMessages(back.conversation()?.id ?? '')
      await back.shows(...expected)
    }
  },
  300_000,
)

it('has the chat of a group that let it in while it caught up with others, where it died then', async () => {
  const net = await openNetwork()
  const [{ desk: first }, { desk: second }] = [await signedIn(net), await signedIn(net)]
  const alice = await found(first, 'group')
  await second.stop()
  const dying = await startDoomable(net, second, OF_MEMBERSHIP)
  const { desk } = dying
  const faults = ['/v1/messages', '/v1/groups/members/list'].map((path) =>
    net.faults.on({ path, account: desk.data().accountDid }, 'cut'),
  )
  await dying.dieDuring(Number.POSITIVE_INFINITY, async (until) => {
    messageStateOf(desk.core()).beginMergeBatch()
    await managementOf(alice, 'group').add(desk.data().accountDid)
    await until(() => expect(memberOf(desk, alice.groupId).membership()).toBeDefined())
    await desk.data().messages.flushWrites()
  })
  for (const { lift } of faults) lift()

  const bob = memberOf((await startDoomable(net, desk, OF_MEMBERSHIP)).desk, alice.groupId)
  await bob.canWrite()
  await eventually(() => expect(bob.name()).toBe(alice.name()))
  alice.write('hello')
  await bob.shows('hello')
})

/** Somebody whose disk is busy with something else once the store has let them into Alice's group. */
async function joiningBeside(work: () => Promise<void>) {
  const net = await openNetwork()
  const [{ desk: first }, { desk: second }] = [await signedIn(net), await signedIn(net)]
  const alice = await found(first, 'group')
  await second.stop()
  const { desk, dieDuring } = await startDoomable(net, second, OF_MEMBERSHIP)
  const { database, accountDid: account } = desk.data()
  const beBusy = () => void database.dbWrite(work)
  net.faults.on({ path: '/v1/groups/join', account }, { before: beBusy })

  return {
    net,
    account,
    join: () => enter(alice, desk, 'group'),
    dieDuring: (work: Parameters<typeof dieDuring>[1]) => dieDuring(Number.POSITIVE_INFINITY, work),
    async isInAfterRestart(): Promise<void> {
      const next = await startDoomable(net, desk, OF_MEMBERSHIP)
      await memberOf(next.desk, alice.groupId).canWrite()
    },
  }
}

it('is in the group that it has just joined as its program dies, though the disk is slow', async () => {
  const bob = await joiningBeside(() => wait(SLOW_DISK_MS))
  const index = bob.net.faults.on({ path: '/v1/my-groups/upsert', account: bob.account }, 'cut')
  await bob.dieDuring(bob.join)
  index.lift()
  await bob.isInAfterRestart()
})

it('is in the group that it was joining as its program died, though the disk never got it', async () => {
  const bob = await joiningBeside(() => new Promise(() => {}))
  await bob.dieDuring((until) => {
    void bob.join()
    return until(() => expect(bob.net.state.accounts.get(bob.account)?.myGroups.size).toBe(1))
  })
  await bob.isInAfterRestart()
})

it.each(KINDS)(
  'has another chat in a group of the kind "%s" that it joins again while the first one still goes',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob } = await twoIn(net, kind)
    const left = bob.conversation()?.id
    const account = bob.desk.data().accountDid
    const pull = net.faults.on({ path: '/v1/messages', account }, 'silent')
    bob.look()
    await eventually(() => expect(pull.hits).toBeGreaterThan(0))
    await managementOf(bob, kind).leave()
    await enter(alice, bob.desk, kind)
    expect([left, undefined]).not.toContain(bob.conversation()?.id)
  },
)

it.each([
  ['the owner lets in again', 'group', 'owner'],
  ['joins again on another device', 'group', 'device'],
  ['joins again on another device', 'privacy', 'device'],
] as const)(
  'has another chat for whoever %s, in a group of the kind "%s", while the first one still goes',
  async (_, kind, way) => {
    const net = await openNetwork()
    const [{ desk: owner }, { desk: first, phone }] = await allSignedIn(net, 2)
    const alice = await found(owner, kind)
    const bob = await join(alice, first, kind)
    const other = way === 'device' ? (await signedIn(net, phone)).desk : first
    const also = memberOf(other, alice.groupId)
    await also.canWrite()
    const pull = net.faults.on({ path: '/v1/messages', account: phone.did }, 'silent')
    bob.look()
    await eventually(() => expect(pull.hits).toBeGreaterThan(0))
    const left = bob.conversation()?.id

    await managementOf(also, kind).leave()
    await eventually(async () => {
      // Of a normal group, nobody tells the other device, which sees it as soon as it looks there.
      if (kind === 'group') await bob.refresh()
      expect(bob.membership()).toBeUndefined()
    })
    if (way === 'device') await enter(alice, other, kind)
    else await managementOf(alice, kind).add(phone.did)
    await eventually(() => expect([left, undefined]).not.toContain(bob.conversation()?.id))
    expect(bob.membership()).toBeDefined()
  },
)

it('reads a privacy group no longer once it has left, wherever its program dies', async () => {
  const net = await openNetwork()
  const [{ desk: first }, { desk: second }] = [await signedIn(net), await signedIn(net)]
  const alice = await found(first, 'privacy')
  await second.stop()
  let program = await startDoomable(net, second, OF_MEMBERSHIP)

  for (let writes = 0, hasDied = true; hasDied; writes++) {
    const bob = await join(alice, program.desk, 'privacy')
    const own = groupsOf(bob.desk).facts.mySignPub(bob.groupId) ?? ''
    hasDied = await program.dieDuring(writes, managementOf(bob, 'privacy').leave)

    program = await startDoomable(net, program.desk, OF_MEMBERSHIP)
    const { members } = net.state.privacyGroups.get(bob.groupId) ?? {}
    if (members?.get(own)?.status === 'MEMBER_STATUS_ACTIVE') continue // it died before it had asked
    await eventually(() => expect(memberOf(program.desk, bob.groupId).membership()).toBe(undefined))
  }
})

it.each(KINDS)(
  'has no chat of a group of the kind "%s" that it has just left as its program dies',
  async (kind) => {
    const net = await openNetwork()
    const [{ desk: first }, { desk: second }] = [await signedIn(net), await signedIn(net)]
    const alice = await found(first, kind)
    await second.stop()
    const program = await startDoomable(net, second, OF_MEMBERSHIP)
    const bob = await join(alice, program.desk, kind)
    alice.write('hello')
    await bob.shows('hello')
    await program.dieDuring(Number.POSITIVE_INFINITY, managementOf(bob, kind).leave)

    const { desk } = await startDoomable(net, program.desk, OF_MEMBERSHIP)
    await groupsOf(desk).ready()
    expect(desk.core().messages.snapshot()).toEqual([])
  },
)

it.each(KINDS)(
  'catches up with a group of the kind "%s" after others came and went',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob, carol } = await threeIn(net, kind)
    const { desk: newcomer } = await signedIn(net)
    alice.write('before')
    for (const member of [bob, carol]) await member.shows('before')
    await bob.desk.stop()

    const dave = await join(alice, newcomer, kind)
    dave.write('I am new')
    await alice.shows('before', 'I am new')
    await carol.shows('before', 'I am new')
    await managementOf(alice, kind).remove(carol)
    alice.write('without Carol')
    await dave.shows('I am new', 'without Carol')

    const fault = net.faults.on({ path: '/v1/users/account-ik', times: 2 }, 'cut')
    const again = await startDesk(net, createMachine(bob.desk))
    await connected(again)
    const back = memberOf(again, bob.groupId)
    await back.shows('before', 'I am new', 'without Carol')
    await agree(alice, back)
    back.write('I am back')
    for (const member of [alice, back]) {
      await member.shows('before', 'I am new', 'without Carol', 'I am back')
    }
    expect(carol.texts()).toEqual(['before', 'I am new'])
    fault.lift()
  },
)

it.each(KINDS)(
  'writes to a group of the kind "%s" what somebody can read who joined meanwhile',
  async (kind) => {
    const net = await openNetwork()
    const [first, second, third] = [await signedIn(net), await signedIn(net), await signedIn(net)]
    const alice = await found(first.desk, kind)
    await join(alice, second.desk, kind)
    await second.desk.stop()
    const carol = await join(alice, third.desk, kind)

    // The text leaves before any message could tell of her.
    net.faults.on({ path: '/v1/messages', account: second.did }, { delay: 5_000 })
    const bob = memberOf(await restart(net, second.desk), alice.groupId)
    await bob.canWrite()
    for (const text of ['hello', 'Carol']) bob.write(text)
    for (const member of [alice, carol]) await member.shows('hello', 'Carol')
  },
)

it.each(KINDS)(
  'says in a group of the kind "%s" that a text was read, although nobody could be told at first',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob } = await threeIn(net, kind)
    alice.write('hello')
    await bob.shows('hello')
    await eventually(() => expect(alice.status()).toBe('sent'))

    const fault = net.faults.on({ push: true, group: bob.groupId }, 'cut')
    bob.look()
    await eventually(() => expect(fault.hits).toBeGreaterThan(0))
    fault.lift()
    await eventually(() => expect(alice.status()).toBe('read'))
  },
)

it.each(KINDS)(
  'has a text once that a group of the kind "%s" has, although its writer never hears so',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob } = await threeIn(net, kind)
    const fault = net.faults.on({ push: true, group: bob.groupId }, 'cut-after-applying')
    bob.write('hello')
    await alice.shows('hello')
    expect(fault.hits).toBeGreaterThan(0)
    await bob.desk.core().messages.syncOffline({ afterCurrent: true })
    await bob.shows('hello')
    expect(bob.status()).toBe('sent')
  },
)

it('has a notice once that its group has, although its writer never hears so', async () => {
  const net = await openNetwork()
  const [{ desk: first }, { desk: second }] = [await signedIn(net), await signedIn(net)]
  const alice = await found(first, 'group')
  const bob = await join(alice, second, 'group')
  const told = () => alice.notices().filter((notice) => notice.includes('walks'))
  const fault = net.faults.on({ push: true, group: alice.groupId, times: 1 }, 'cut-after-applying')
  await managementOf(alice, 'group').rename('walks')
  await eventually(() => expect(bob.notices().at(-1)).toContain('walks'))
  await eventually(() => expect([fault.hits, told().length]).toEqual([1, 1]))
  await first.core().messages.syncOffline({ afterCurrent: true })
  expect(told()).toHaveLength(1)
})

it.each(KINDS)(
  'shows no edit in a group of the kind "%s" that was cut off by a new connection',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob } = await twoIn(net, kind)
    bob.write('one')
    await alice.shows('one')
    await eventually(() => expect(bob.status()).toBe('sent'))

    const fault = net.faults.on({ push: true, group: bob.groupId, times: 1 }, 'silent')
    // The second waits for the first.
    const edits = Promise.allSettled(['two', 'three'].map((text) => bob.edit('one', text)))
    await eventually(() => expect(fault.hits).toBe(1))
    await bob.desk.core().messages.reconnect()
    await edits
    await eventually(() => expect(alice.texts()).toEqual(bob.texts()))
  },
)

it.each(KINDS)(
  'keeps away what was deleted from a group of the kind "%s", also after a restart',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob } = await twoIn(net, kind)
    const unheard = loseNextAnswer(net, alice)
    alice.write('from Alice')
    await bob.shows('from Alice')
    await eventually(() => expect(alice.status()).toBe('sent')) // the second time
    unheard.lift()
    bob.write('from Bob')
    await alice.shows('from Alice', 'from Bob')
    await eventually(() => expect(bob.status()).toBe('sent'))
    alice.write('stays')
    await bob.shows('from Alice', 'from Bob', 'stays')
    const delay = net.faults.on({ push: true, group: bob.groupId, times: 1 }, { delay: 500 })
    bob.write('on its way')
    await eventually(() => expect(delay.hits).toBe(1))
    const ids = ['from Alice', 'from Bob', 'on its way'].map(bob.idOf)
    bob.desk.core().messages.deleteMessagesLocal(bob.conversation()?.id ?? '', ids)
    await alice.shows('from Alice', 'from Bob', 'stays', 'on its way')

    const again = await restart(net, bob.desk)
    await connected(again)
    await again.core().messages.syncOffline({ afterCurrent: true })
    expect(memberOf(again, bob.groupId).texts()).toEqual(['stays'])
  },
)

it.each(KINDS)(
  'keeps away what was deleted with the chat of a group of the kind "%s", and is sent once more',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob } = await twoIn(net, kind)
    loseNextAnswer(net, alice)
    alice.write('deleted')
    await bob.shows('deleted')
    const { removeConversation, snapshot } = bob.desk.core().messages
    removeConversation(bob.conversation()?.id ?? '')
    await eventually(() => expect(snapshot().flatMap(({ messages }) => messages)).toEqual([]))
    await eventually(() => expect(alice.status()).toBe('sent'))
    alice.write('stays')
    await bob.shows('stays')
  },
)

it.each([
  ['group', '/v1/groups/get'],
  ['privacy', '/v1/privacy-groups/members/check'],
] as const)(
  'lets nothing leave whose chat in a group of the kind "%s" is deleted while it waits',
  async (kind, path) => {
    const net = await openNetwork()
    const { alice, bob: earlier } = await twoIn(net, kind)
    const desk = await restart(net, earlier.desk) // its first text has to ask the group's store
    await connected(desk)
    const bob = memberOf(desk, earlier.groupId)
    const { removeConversation, snapshot } = desk.core().messages
    const before = () => removeConversation(bob.conversation()?.id ?? '')
    const asked = net.faults.on({ path }, { before })
    bob.write('deleted')
    await eventually(() => expect(asked.hits).toBeGreaterThan(0))
    asked.lift()
    alice.write('stays')
    await bob.shows('stays')
    bob.write('the answer')
    await alice.shows('stays', 'the answer')
    expect(snapshot().flatMap(({ messages }) => messages.map(({ text }) => text))).toEqual([
      'stays',
      'the answer',
    ])
  },
)

it.each([
  ['group', '/v1/groups/get'],
  ['privacy', '/v1/privacy-groups/get'],
] as const)(
  'reads what was said last in a group of the kind "%s" that is dissolved when it comes back',
  async (kind, path) => {
    const net = await openNetwork()
    const { alice, bob } = await twoIn(net, kind)
    await bob.desk.stop()
    alice.write('We move elsewhere')
    await eventually(() => expect(alice.status()).toBe('sent'))
    await managementOf(alice, kind).dissolve()

    const outage = net.faults.on({ path: '/v1/messages' }, 'cut')
    const look = net.faults.on({ path }, { delay: 0 })
    const again = memberOf(await startDesk(net, createMachine(bob.desk)), bob.groupId)
    await eventually(() => expect(Math.min(look.hits, outage.hits)).toBeGreaterThan(0))
    outage.lift()
    await again.shows('We move elsewhere')
    await eventually(async () => {
      await again.refresh()
      expect(again.permission()).toEqual({ allowed: false, reason: 'dissolved' })
    })
  },
)

it.each([
  ['everybody', false, 0],
  ['one member', true, 0],
  ['everybody by an older program', false, PERMANENT_UNTIL],
])(
  'has a text from between two mutes of %s, although it was away meanwhile',
  async (_, isOne, end) => {
    const net = await openNetwork()
    const { alice, bob, carol } = await threeIn(net, 'group')
    const did = isOne ? carol.desk.data().accountDid : undefined
    const { normal } = groupsOf(alice.desk).services
    const mute = (isMuted: boolean) =>
      isMuted && end
        ? normal.setGroupMuteAll(alice.groupId, end)
        : managementOf(alice, 'group').mute(isMuted, did)
    const learns = (member: Member, until: (end: number) => boolean) =>
      eventually(async () => {
        await member.refresh()
        const { groups } = groupsOf(member.desk).services
        const rows = groups.getGroupMembers(alice.groupId)
        const row = rows.find(({ memberRef }) => memberRef === did)
        expect(until(did ? (row?.muteUntil ?? 0) : groups.getMuteAllUntil(alice.groupId))).toBe(
          true,
        )
      })

    await mute(true)
    for (const member of [bob, carol]) await learns(member, (end) => end > 0)
    await bob.desk.stop()
    await mute(false)
    await learns(carol, (end) => end === 0)
    carol.write('in between')
    await alice.shows('in between')
    await mute(true)

    const again = memberOf(await restart(net, bob.desk), bob.groupId)
    await again.shows('in between')
  },
)

it('sends a text only once its writer may, who had not heard of a mute when they wrote it', async () => {
  const net = await openNetwork()
  const { alice, bob } = await twoIn(net, 'group')
  bob.write('before')
  await alice.shows('before')
  skipTime(4_000) // the group's store is asked once for what is written in a row
  const { mute } = managementOf(alice, 'group')
  await mute(true)
  expect(bob.permission()).toEqual({ allowed: true })
  bob.write('late')
  await eventually(() => expect(bob.permission()).toMatchObject({ reason: 'muted' }))
  expect(bob.status()).toBe('sending')
  await mute(false)
  await alice.shows('before', 'late')

  skipTime(4_000)
  await mute(true)
  for (const text of ['later', 'last']) bob.write(text)
  await eventually(() => expect(bob.permission()).toMatchObject({ reason: 'muted' }))
  skipTime(-60_000) // so far away is its next try
  await mute(false)
  await alice.shows('before', 'late', 'later', 'last')
})

it('asks again for the key of a privacy group that nobody had heard it ask for', async () => {
  const net = await openNetwork()
  const people = await allSignedIn(net, 3)
  const [owner, second, third] = people.map(({ desk }) => desk)
  const alice = await found(owner, 'privacy')
  const carol = await join(alice, second, 'privacy')
  const unheard = net.faults.on({ push: true, group: alice.groupId }, 'cut')
  const bob = await enter(alice, third, 'privacy')
  await eventually(() => expect(unheard.hits).toBeGreaterThan(0))
  await owner.stop()
  unheard.lift()

  skipTime(60_000) // so soon, nobody asks twice
  await third.core().messages.syncOffline({ afterCurrent: true })
  await agree(carol, bob)
})

it.each(['left', 'was removed from'])(
  'shows what was said while its program had ended in a group that the account %s and was added to again',
  async (how) => {
    const net = await openNetwork()
    const { alice, bob } = await twoIn(net, 'group')
    const { accountDid } = bob.desk.data()
    const say = async (text: string) => {
      alice.write(text)
      await eventually(() => expect(alice.status()).toBe('sent'))
    }
    await say('hello')
    await bob.shows('hello')
    if (how === 'left') await managementOf(bob, 'group').leave()
    else await managementOf(alice, 'group').remove(bob)
    await eventually(() => expect(bob.membership()).toBeUndefined())
    await bob.desk.stop()

    await say('nobody is here')
    await managementOf(alice, 'group').add(accountDid)
    await say('welcome back')
    const back = memberOf(await restart(net, bob.desk), bob.groupId)
    await eventually(() => expect(back.texts().at(-1)).toBe('welcome back'))
    expect(back.texts()).not.toContain('nobody is here')
  },
)

it('takes in a group that the account has joined elsewhere once the store answers again', async () => {
  const net = await openNetwork()
  const [{ desk: owner }, { desk: first, phone }] = [await signedIn(net), await signedIn(net)]
  const { desk: second } = await signedIn(net, phone)
  const alice = await found(owner, 'privacy')
  await groupsOf(second).restore()
  const outage = net.faults.on({ path: '/v1/my-groups/list' }, 'cut')
  const bob = await join(alice, first, 'privacy')
  alice.write('welcome')
  await bob.shows('welcome')
  await eventually(() => expect(outage.hits).toBeGreaterThan(0))
  outage.lift()
  await groupsOf(second).restore() // as when it has connected again
  await memberOf(second, alice.groupId).shows('welcome')
})

it.each([
  ['group', '/v1/groups/get'],
  ['privacy', '/v1/privacy-groups/get'],
] as const)(
  'leaves an account without waiting for the store of its group of the kind "%s", which is silent',
  async (kind, path) => {
    const net = await openNetwork()
    const { desk } = await signedIn(net)
    const group = await found(desk, kind)
    const silence = net.faults.on({ path }, 'silent')
    groupsOf(desk).watchGroupList()
    let isRead = false
    const reading = group.refresh().finally(() => {
      isRead = true
    })
    await eventually(() => expect(silence.hits).toBeGreaterThan(0))
    await desk.add(net.phone.createAccount())
    expect(isRead).toBe(false)
    await net.close()
    await reading
  },
)

it('shows an answer below its question where the clock was ahead as the group got its name', async () => {
  const net = await openNetwork()
  const clock = createClock()
  const [first, second] = [await startDesk(net, createMachine({ clock })), await startDesk(net)]
  for (const desk of [first, second]) {
    await desk.enroll(net.phone.createAccount())
    await connected(desk)
  }
  const alice = await found(first, 'group')
  const bob = await join(alice, second, 'group')
  clock.move(240_000)
  await managementOf(alice, 'group').rename('walks')
  await eventually(() => expect(alice.notices().at(-1)).toContain('walks'))
  clock.move(-240_000)

  alice.write('where?')
  await bob.shows('where?')
  bob.write('here')
  await alice.shows('where?', 'here')
})
