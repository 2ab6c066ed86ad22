/*
 * Follows groups across several devices of one account, through removals, restarts and lost keys,
 * and checks that people can still write and be read. Members are tied to a desk, so after a
 * restart `memberOf` makes a new one from the new desk and the group id. Devices learn of
 * memberships and keys with a delay, so the tests wait for these before they write, except where
 * writing too early is the point. Faults and skipped time bring about the gaps that a device must
 * recover from.
 */
import type { ServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished, vi } from 'vitest'
import { eventually, openNetwork, restart, signedIn, skipTime } from './chats.ts'
import type { Desk } from './desk.ts'
import {
  agree,
  enter,
  found,
  groupsOf,
  join,
  type Member,
  managementOf,
  memberOf,
} from './groups.ts'

const KINDS = ['group', 'privacy'] as const
const MINUTE_MS = 60_000

it.each(KINDS)('lets another device of its owner manage a group of the kind "%s"', async (kind) => {
  const net = await openNetwork()
  const { desk: first, phone } = await signedIn(net)
  const [{ desk: peer }, { desk: newcomer }] = [await signedIn(net), await signedIn(net)]
  const alice = await found(first, kind)
  const bob = await join(alice, peer, kind)
  alice.write('early')
  await bob.shows('early')

  // Signing in with the same phone adds a device to the same account. It was not there for
  // "early", which is why that text is missing from its list below.
  const { desk: second } = await signedIn(net, phone)
  const also = memberOf(second, alice.groupId)
  await eventually(() => expect(also.membership()?.role).toBe('owner'))
  await agree(alice, also)
  await also.canWrite()
  also.write('from here')
  for (const member of [alice, bob]) await member.shows('early', 'from here')

  // The second device does all the managing from here on, and the first one has to follow it.
  await managementOf(also, kind).rename('Ours')
  await managementOf(also, kind).remove(bob)
  const carol = await join(also, newcomer, kind)
  carol.write('hello')
  await alice.shows('early', 'from here', 'hello')
  await also.shows('from here', 'hello')
  // Bob keeps what he had but gets nothing that was written after his removal.
  expect(bob.texts()).toEqual(['early', 'from here'])
  expect(carol.name()).toBe('Ours')
})

/** Bob has two devices, and is in a privacy group of Alice's. */
async function bobTwice(net: ServiceNetwork) {
  const [{ desk: owner }, { desk: first, phone }] = [await signedIn(net), await signedIn(net)]
  // The second device is signed in before the first one joins. It takes no part in joining and has
  // to find out about the group by itself.
  const { desk: second } = await signedIn(net, phone)
  const alice = await found(owner, 'privacy')
  const bob = await join(alice, first, 'privacy')
  const also = memberOf(second, alice.groupId)
  await eventually(() => expect(also.membership()).toBeDefined())
  await also.canWrite()
  also.write('early')
  await alice.shows('early')
  return { alice, bob, also }
}

/**
 * Waits until the devices given sign with one and the same key in the group, as two devices of one
 * member should.
 */
const areTheSame = (...members: readonly Member[]) =>
  eventually(() => {
    const keys = members.map(({ desk, groupId }) => groupsOf(desk).facts.mySignPub(groupId))
    expect(new Set(keys).size).toBe(1)
  })

it('keeps what two devices have sent to a privacy group under one number', async () => {
  const net = await openNetwork()
  const { desk } = await signedIn(net)
  const alice = await found(desk, 'privacy')
  await alice.canWrite()
  alice.write('first')
  // These two values name the sent message: the sender as the group sees it, and its number there.
  const {
    ts,
    sentDev = '',
    sentSeq = 0,
  } = await eventually(() => {
    const sent = alice.rows().find(({ status }) => status === 'sent')
    return sent ?? expect.fail('it has not left')
  })

  /** As they would stand there had they come while the program was busy with later ones. */
  function store(text: string, dev: string, seq: number, at: number): void {
    const { id = '' } = alice.conversation() ?? {}
    // A row from the same sender counts as one's own and gets the sent fields. For any other it is
    // false, and spreading false adds nothing.
    const own = dev === sentDev && ({ status: 'sent', sentSeq: seq, sentDev: dev } as const)
    const order = { l: at, c: 0, dev, seq }
    const row = { id: `${dev}:${seq}`, fromMe: own !== false, text, ts: at, order, ...own }
    desk.data().messages.persistMsg(id, row)
  }
  // Takes the number right after the first message, as another device would that writes under the
  // same key.
  store('from the other device', sentDev, sentSeq + 1, ts + 1)
  // Later rows from a stranger, at ts + 2 up to ts + 31. They push the other device's row, at ts +
  // 1, out of the latest ones, so that the program does not see it after the restart.
  for (let seq = 1; seq <= 30; seq++) store(`text ${seq}`, 'b'.repeat(64), seq, ts + 1 + seq)

  const again = memberOf(await restart(net, desk), alice.groupId)
  await again.canWrite()
  again.write('from this one')
  // The new message gets the very number that the stored row already has: if the first was 0, both
  // are 1. Neither may replace the other.
  const sent = { text: 'from this one', status: 'sent', sentSeq: sentSeq + 1 }
  await eventually(() => expect(again.rows().at(-1)).toMatchObject(sent))
  const last = memberOf(await restart(net, again.desk), alice.groupId)
  // Reads the store afresh after a second restart and goes back past the stranger's rows. The
  // check ignores these and the order.
  await last.desk.core().messages.loadOlderMessages(last.conversation()?.id ?? '')
  expect(last.texts()).toEqual(
    expect.arrayContaining(['first', 'from the other device', 'from this one']),
  )
})

it('hears both devices of a member who was removed and let in again on one of them', async () => {
  const net = await openNetwork()
  const { alice, bob, also } = await bobTwice(net)
  const carol = await join(alice, (await signedIn(net)).desk, 'privacy')
  // Carol is stopped before the removal, so she meets the change of keys and both late texts in
  // one go when she returns.
  await carol.desk.stop()
  await managementOf(alice, 'privacy').remove(bob)
  await enter(alice, bob.desk, 'privacy')
  // Bob was let in again on his first device alone. This one writes at once, without waiting until
  // both hold the same key, and its text must still arrive.
  also.write('before the other device has told it')
  await areTheSame(bob, also)
  await also.canWrite()
  also.write('late')
  const texts = ['before the other device has told it', 'late']
  for (const member of [alice, also]) await member.shows('early', ...texts)
  // Whoever was away finds the first one there twice, under either key.
  await memberOf(await restart(net, carol.desk), alice.groupId).shows(...texts)
})

it('asks for the key that a device has passed over while it knew nothing of being let in', async () => {
  const net = await openNetwork()
  const { alice, bob, also } = await bobTwice(net)
  await managementOf(alice, 'privacy').remove(bob)
  // Cuts the request for the list of one's groups, so that the second device does not learn that
  // Bob was let in again.
  const untold = net.faults.on({ path: '/v1/my-groups/list' }, 'cut')
  await join(alice, bob.desk, 'privacy')
  // Works through what has arrived while the device still lacks that knowledge. This is when it
  // passes over the new key, so the fault may be lifted only afterwards.
  await also.desk.core().messages.syncOffline({ afterCurrent: true })
  untold.lift()

  const later = memberOf(await restart(net, also.desk), alice.groupId)
  await areTheSame(bob, later)
  await later.canWrite()
  skipTime(MINUTE_MS) // Alice has only just answered the other device
  later.write('late')
  await alice.shows('early', 'late')
})

/** Its disk has lost what it knew of the groups' keys. */
async function withoutKeys(net: Parameters<typeof restart>[0], desk: Desk): Promise<Desk> {
  // Stopped first, so that the running program cannot write the keys back or go on using those in
  // its memory.
  await desk.stop()
  const { secrets } = desk.disk
  const lost = [...secrets.keys()].filter((name) => name.startsWith('groupkeys.'))
  // Makes sure that there was something to lose. If the entry had another name, nothing would be
  // deleted and the test would pass without trying anything.
  expect(lost).toHaveLength(1)
  for (const name of lost) secrets.delete(name)
  return restart(net, desk)
}

it.each(KINDS)('makes a new key for a group of the kind "%s" that has lost all', async (kind) => {
  const net = await openNetwork()
  const [{ desk: first }, { desk: second }] = [await signedIn(net), await signedIn(net)]
  // Keeps just the id, since the desks are replaced by the restarts below.
  const { groupId } = await found(first, kind)
  await join(memberOf(first, groupId), second, kind)
  const alice = memberOf(await withoutKeys(net, first), groupId)
  // Bob loses his keys as well, so neither of them can hand the old one to the other.
  const bob = memberOf(await withoutKeys(net, second), groupId)

  await eventually(() =>
    expect(alice.permission()).toEqual({ allowed: false, reason: 'key-recovering' }),
  )
  await alice.desk.core().messages.syncOffline({ afterCurrent: true })
  // Nobody leaves the window, and the connection holds: only the list goes on looking.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  await alice.desk.conversations.subscribe(() => {})
  // Each try moves the clock by two minutes and then lets one minute of intervals fire. Both are
  // needed: with only the interval functions faked, advancing the timers leaves the date as it is.
  // `eventually` itself does not depend on the faked functions.
  await eventually(async () => {
    skipTime(2 * MINUTE_MS)
    vi.advanceTimersByTime(MINUTE_MS)
    expect(alice.permission()).toEqual({ allowed: true })
  })
  alice.write('late')
  // Bob can read the text, so the new key has reached him too and was not merely made on Alice's
  // side.
  await bob.shows('late')
})
