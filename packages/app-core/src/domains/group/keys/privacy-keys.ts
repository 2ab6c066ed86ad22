import type { PrivacyRosterMember } from '../../../gateways/index.ts'
import { bytesToHex, createLaterTries, didKey, hexToBytes } from '../../../lib/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import type { GroupKey } from '../membership.ts'
import { pendingGroupWork } from '../pending-group-work.ts'
import { frameAnnouncementKey } from '../traffic/index.ts'
import { EVERYONE, type KeyDebtBook, type KeyDebts, type NotedMember } from './key-debts.ts'
import type { GroupKeyPorts } from './ports.ts'
import type { PrivacyMember, PrivacyMemberships } from './privacy-member.ts'
import { planServe, type ServePlan } from './serve-plan.ts'
import { makeRoom } from './small-table.ts'

const REPLY_SPACING_MS = 20_000
const MAX_REPLIES_NOTED = 256
const BOX_KEY = /^[0-9a-f]{64}$/
const NO_DEBTS: KeyDebts = { owed: new Map(), removed: new Map() }

/** Who is to get keys: the one who asked, all, or else those who are owed some. */
interface Audience {
  readonly requester?: string
  readonly forceAll?: boolean
}

/** To whom the keys go, and which. */
interface Service {
  readonly targets: readonly PrivacyRosterMember[]
  readonly isForAll: boolean
  /** What was owed before the keys were read that go out now. */
  readonly owed: KeyDebts['owed']
  planOf(target: PrivacyRosterMember): ServePlan
}

interface Batch extends GroupKey {
  readonly boxPubs: Set<string>
}

const newestEpoch = (held: readonly GroupKey[]): number =>
  Math.max(0, ...held.map(({ epoch }) => epoch))

export type PrivacyKeys = ReturnType<typeof createPrivacyKeys>

/**
 * Gives the keys of privacy groups to their members, who know nothing of each other but keys: each
 * travels in the group itself, sealed to those who may have it.
 */
export function createPrivacyKeys(
  { engine, privacyGateway, groups, keyring, announcements, wire }: GroupKeyPorts,
  debts: KeyDebtBook,
  { isStill, isOwner, memberOf, alignedFrom, nextSend, rekey }: PrivacyMemberships,
) {
  const distributeOnce = pendingGroupWork<string, void>()
  const repliedAt = new Map<string, number>()
  /** By group: which key went to whom last. */
  const privacySealed = new Map<string, string>()

  /** The store need not list an owner, whose other devices want the keys like anybody's. */
  function activeIn(
    { groupId, gk, signPub }: PrivacyMember,
    roster: readonly PrivacyRosterMember[],
  ): PrivacyRosterMember[] {
    const boxPub = bytesToHex(gk.box.publicKey)
    const active = roster
      .filter(({ status }) => status === 'active')
      .filter((row) => !debts.isGone(groupId, row.signPub, row.joinedEpoch))
      .map((row) => (row.signPub === signPub ? { ...row, boxPub } : row))
    if (!isOwner(groupId) || active.some((row) => row.signPub === signPub)) return active
    return [
      ...active,
      { groupId, signPub, boxPub, pseudonym: '', joinedEpoch: 1, status: 'active' },
    ]
  }

  async function planning(
    member: PrivacyMember,
    held: readonly GroupKey[],
    active: readonly PrivacyRosterMember[],
  ): Promise<Service['planOf']> {
    const from = await alignedFrom(member)
    const joins = new Set(active.map(({ joinedEpoch }) => joinedEpoch))
    return ({ signPub, joinedEpoch }) =>
      planServe({
        kind: 'privacy',
        groupId: member.groupId,
        held,
        requester: { sameAccount: signPub === member.signPub, active: true, joinedEpoch },
        isJoinEpoch: (epoch) => from !== undefined && epoch > from && joins.has(epoch),
      })
  }

  /** Undefined where nobody is to get anything, or this account may not give it. */
  async function findService(
    member: PrivacyMember,
    { requester, forceAll = false }: Audience,
  ): Promise<Service | undefined> {
    const { self, groupId, gk, signPub } = member
    const owns = isOwner(groupId)
    const { owed, removed } = owns ? await debts.read(self.did, groupId) : NO_DEBTS
    // Before the members: whoever is one after that may have all of them.
    const held = await keyring.readGroupKeys(self.did, groupId)
    if (held.length === 0) return
    const active = activeIn(member, (await privacyGateway.getPrivacyRoster(groupId, gk)).members)
    if (!(await isStill(member)) || !active.some((row) => row.signPub === signPub)) return

    const isPending = (row: PrivacyRosterMember) => row.joinedEpoch > newestEpoch(held)
    const targets = active.filter((row) => {
      if (requester) return row.signPub === requester
      return forceAll || owed.has(EVERYONE) || owed.has(row.signPub) || isPending(row)
    })
    const isActive = ([key]: NotedMember) => active.some((row) => row.signPub === key)
    const gone = [...removed].filter((note) => !isActive(note))
    const undone = [...removed].filter((note) => isActive(note) && debts.isOver(note))
    if (undone.length > 0) await debts.settle(self.did, groupId, { removed: undone })
    if (targets.length + gone.length === 0) return
    if (owns && !forceAll) await announcements.upgradeLegacyAnnouncement(self.did, groupId, true)

    const planOf = await planning(member, held, active)
    const isStranded = (row: PrivacyRosterMember) => isPending(row) && planOf(row).give.length === 0
    if (!owns || (gone.length === 0 && !targets.some(isStranded))) {
      return { targets, isForAll: targets.length === active.length, owed, planOf }
    }
    const fresh = await rekey(member, gone)
    if (!fresh) return
    return {
      targets: active,
      isForAll: true,
      owed: (await debts.read(self.did, groupId)).owed,
      planOf: await planning(member, [fresh], active),
    }
  }

  /** Undefined once the account may not give them any more. */
  async function batchesFor(
    member: PrivacyMember,
    { targets, planOf }: Service,
    hasAsked: boolean,
  ): Promise<Batch[] | undefined> {
    const batches = new Map<number, Batch>()
    for (const row of targets) {
      const { give, derived } = planOf(row)
      if (derived.length > 0) {
        if (!(await isStill(member))) return
        await keyring.putGroupKeys(member.self.did, member.groupId, derived)
      }
      if (!BOX_KEY.test(row.boxPub)) continue
      for (const key of hasAsked ? give : give.slice(-1)) {
        const batch = batches.get(key.epoch) ?? { ...key, boxPubs: new Set() }
        batch.boxPubs.add(row.boxPub)
        batches.set(key.epoch, batch)
      }
    }
    return [...batches.values()]
  }

  /** `isWhole`: nobody still lacks what went out now or before. */
  async function publish(
    member: PrivacyMember,
    batches: readonly Batch[],
    hasAsked: boolean,
  ): Promise<{ hasPublished: boolean; isWhole: boolean }> {
    let hasPublished = false
    for (const batch of batches) {
      const boxPubs = [...batch.boxPubs].sort()
      const signature = `${batch.epoch}|${boxPubs.join(',')}`
      if (!hasAsked && signature === privacySealed.get(member.groupId)) continue
      const send = await nextSend(member)
      if (!send) return { hasPublished, isWhole: false }
      await wire.publishKeyUpdate(send, batch, boxPubs.map(hexToBytes))
      privacySealed.set(member.groupId, signature)
      hasPublished = true
    }
    return { hasPublished, isWhole: true }
  }

  /** For those who came after the announcement was sealed. */
  async function handOverAnnouncement(
    member: PrivacyMember,
    targets: readonly PrivacyRosterMember[],
    key: GroupKey,
  ): Promise<void> {
    const shared = await announcements.announcementKeyToShare(member.self.did, member.groupId)
    if (!shared || !targets.some(({ joinedEpoch }) => joinedEpoch > shared.epoch)) return
    const send = await nextSend(member)
    if (!send) return
    await wire.publishPrivacyGroupMessage(send, key, frameAnnouncementKey(shared))
  }

  /** Whether anything was published. */
  async function sendPrivacyKeys(groupId: string, audience: Audience): Promise<boolean> {
    if (!engine.connected() || !groups.getMyGroup(groupId)) return false
    const member = await memberOf(groupId)
    const service = member && (await findService(member, audience))
    if (!service) return false
    const { did } = member.self
    const { targets, isForAll, owed } = service
    const hasAsked = audience.requester !== undefined
    const names = isForAll ? [EVERYONE] : targets.map(({ signPub }) => signPub)
    // Once a newcomer's key is kept here, nothing else tells that they do not have it.
    const isNoted = names.every((name) => owed.has(name))
    const noted =
      isOwner(groupId) && !hasAsked && !isNoted ? await debts.owe(did, groupId, names) : []
    const due = [...owed, ...noted]

    const batches = await batchesFor(member, service, hasAsked)
    if (!batches) return false
    const { hasPublished, isWhole } = await publish(member, batches, hasAsked)
    if (due.length > 0 && isWhole) {
      const paid = due.filter(([name]) => isForAll || names.includes(name))
      await debts.settle(did, groupId, { owed: paid })
    }
    const newest = batches.find(({ epoch }) => epoch === newestEpoch(batches))
    if (hasPublished && !audience.forceAll && newest) {
      await handOverAnnouncement(member, targets, newest)
    }
    return hasPublished
  }

  /** Until the others have a new key, whoever was removed reads what they write. */
  const later = createLaterTries((groupId) => distributePrivacyGroupKey(groupId))

  async function lookAfterAll(
    self: DeviceSession,
    groupId: string,
    forceAll: boolean,
  ): Promise<boolean> {
    let isLeft = true
    try {
      const hasPublished = await sendPrivacyKeys(groupId, { forceAll })
      const { removed } = await debts.read(self.did, groupId)
      isLeft = [...removed].some((note) => !debts.isOver(note)) // the store may be slow
      return hasPublished
    } finally {
      if (engine.sameAccount(self)) later.note(groupId, isLeft && engine.connected())
    }
  }

  /** Without a requester, an owner looks after all who wait for a key. */
  async function distributePrivacyGroupKey(
    groupId: string,
    requester?: string,
    forceAll = false,
  ): Promise<void> {
    const self = engine.session()
    if (!self) return
    const key = `${didKey(self.did)}:${groupId}:${requester ?? (forceAll ? 'all' : '*')}`
    await distributeOnce(key, async () => {
      const last = requester ? repliedAt.get(key) : undefined
      if (last !== undefined && Math.abs(engine.serverTimeNow() - last) < REPLY_SPACING_MS) return
      const hasPublished =
        !requester && isOwner(groupId)
          ? await lookAfterAll(self, groupId, forceAll)
          : await sendPrivacyKeys(groupId, { requester, forceAll })
      if (!hasPublished || !engine.sameAccount(self)) return
      makeRoom(repliedAt, MAX_REPLIES_NOTED)
      repliedAt.set(key, engine.serverTimeNow())
    })
  }

  return {
    distributePrivacyGroupKey,
    /** For when the account goes. */
    forgetLaterKeys: later.forget,

    /**
     * Reaches the key that somebody else was given: what is sealed with an earlier one, they can never
     * read. Not that of who came later, as whoever holds it takes them for served.
     */
    async followJoins(member: PrivacyMember, given: number): Promise<void> {
      const { self, groupId, gk } = member
      const held = await keyring.readGroupKeys(self.did, groupId)
      const active = activeIn(member, (await privacyGateway.getPrivacyRoster(groupId, gk)).members)
      const last = active
        .filter(({ joinedEpoch }) => joinedEpoch <= given)
        .toSorted((a, b) => a.joinedEpoch - b.joinedEpoch)
        .at(-1)
      if (!last || last.joinedEpoch <= newestEpoch(held)) return
      const { derived } = (await planning(member, held, active))(last)
      if (derived.length === 0 || !(await isStill(member))) return
      await keyring.putGroupKeys(self.did, groupId, derived)
    },

    /** For when the network is there again. */
    async payPrivacyDebts(groupId: string): Promise<void> {
      const member = isOwner(groupId) ? await memberOf(groupId) : undefined
      if (!member) return
      const { owed, removed } = await debts.read(member.self.did, groupId)
      if (owed.size + removed.size > 0) await distributePrivacyGroupKey(groupId)
    },

    /** The next keys go out, whoever had the last ones. */
    forgetSealed: (groupId: string): void => void privacySealed.delete(groupId),
  }
}
