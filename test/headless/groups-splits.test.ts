import { randomBytes } from 'node:crypto'
import { encodeKeyDistFrame } from '@quorl/app-core/domains/group/traffic'
import { MSG_TYPE } from '@quorl/app-core/lib/proto'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import { enter, part } from '../../dev-network/src/store/groups.ts'
import { createAttacker, victimOf } from './attacker.ts'
import { eventually, openNetwork, signedIn } from './chats.ts'
import { agree, groupsOf, join, keysOf, type Member, threeIn } from './groups.ts'

/** A member who gives each of the others another key, and has a second account. */
function splitterAs(net: ServiceNetwork, { desk, groupId }: Member, phone: PhoneAccount) {
  const attacker = createAttacker(net, phone)
  const { gk, wire } = groupsOf(desk).services
  const group = net.state.groups.get(groupId) ?? net.state.privacyGroups.get(groupId)
  if (!group) throw new Error('there is no group')
  const accomplice = net.state.groups.has(groupId)
    ? net.phone.createAccount().did
    : randomBytes(32).toString('hex')
  const more = {
    role: 'MEMBER_ROLE_MEMBER',
    source: 'invite-v2',
    boxPub: randomBytes(32).toString('base64'),
  }
  const transport = {
    state: 'connected',
    publish: async (_: string, payload: Uint8Array) => attacker.publish(payload),
  }
  let seq = 5000

  return {
    /** Answers the epoch that begins with it. */
    bringAccomplice: () => enter(group, accomplice, more).joinedEpoch,
    takeAccompliceAway: () => part(group, accomplice, 'LEFT'),

    async giveKeys(epoch: number, victims: readonly Member[]): Promise<void> {
      const identity = await gk.getGk(phone.did, groupId)
      for (const victim of victims) {
        const key = randomBytes(32)
        const { accountDid } = victim.desk.data()
        const theirs = await groupsOf(victim.desk).services.gk.getGk(accountDid, groupId)
        if (identity && theirs) {
          const ts = Date.now()
          const send = { transport, groupId, gk: identity, seq: seq++, hlc: { l: ts, c: 0 }, ts }
          const boxes = [theirs.box.publicKey]
          await wire.publishKeyUpdate(send, { epoch, key }, boxes)
        } else {
          const line = attacker.lineTo(victimOf(net, accountDid))
          const frame = encodeKeyDistFrame({ groupId, keyEpoch: epoch, key })
          attacker.publish(line.seal(frame, { messageType: MSG_TYPE.GROUP_KEY_DIST }))
        }
      }
    },
  }
}

it.each([
  ['group', 'stays'],
  ['group', 'leaves again'],
  ['privacy', 'stays'],
  ['privacy', 'leaves again'],
] as const)(
  'lets no member split a group of the kind "%s" by a second account that %s',
  async (kind, end) => {
    const net = await openNetwork()
    const { alice, bob, carol, people } = await threeIn(net, kind)
    const dave = await join(alice, (await signedIn(net)).desk, kind)
    await agree(alice, bob, carol, dave)
    const honest = [alice, bob, dave]
    const splitter = splitterAs(net, carol, people[2].phone)
    const said: string[] = []

    async function talk(): Promise<void> {
      for (const member of honest) {
        said.push(`text ${said.length}`)
        member.write(said.at(-1) ?? '')
        for (const other of honest) {
          await eventually(() => expect(other.texts()).toEqual(expect.arrayContaining(said)))
        }
      }
    }

    await talk()
    const epoch = splitter.bringAccomplice()
    if (end === 'leaves again') {
      splitter.takeAccompliceAway()
      // With a key that nobody else has: now they ask for it.
      await groupsOf(carol.desk).services.keys.putGroupKey(
        people[2].did,
        carol.groupId,
        epoch,
        randomBytes(32),
      )
      carol.write('bait')
      await eventually(() => expect(carol.status()).toBe('sent'))
    }
    await splitter.giveKeys(epoch, honest)
    await talk()
    await splitter.giveKeys(epoch, honest)
    await talk()
    const newest = await Promise.all(honest.map(async (each) => (await keysOf(each)).at(-1)))
    expect(new Set(newest).size).toBe(1)
  },
  180_000,
)
