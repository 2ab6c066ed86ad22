import { newGroupKey } from '../../../crypto/index.ts'
import type { GroupMember } from '../../../gateways/index.ts'
import {
  AppCoreError,
  createKeyedQueue,
  createLaterTries,
  didKey,
  mapConcurrent,
  messageOf,
} from '../../../lib/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import { chainPosition } from '../key-chain.ts'
import type { GroupKey } from '../membership.ts'
import { EVERYONE, type KeyDebtBook, type NotedMember } from './key-debts.ts'
import type { GroupKeyPorts } from './ports.ts'
import { joinEpochsOf, type KeyServing, membershipOf } from './serving.ts'

const NOBODY: ReadonlySet<string> = new Set()
const MEMBERS_AT_ONCE = 16

/** The members as the store has them now, and the keys that were here before it was asked. */
interface View {
  readonly held: readonly GroupKey[]
  /** The last epoch that they reach. */
  readonly reach: number
  readonly joins: ReadonlySet<number>
  /** Those who may have the keys, by account. */
  readonly active: ReadonlyMap<string, GroupMember>
}

export interface KeyDistributionPorts {
  readonly engine: Pick<GroupKeyPorts['engine'], 'connected' | 'sameAccount' | 'session'>
  readonly gateway: Pick<GroupKeyPorts['gateway'], 'getGroup' | 'listMembers' | 'rekeyGroup'>
  readonly keyring: Pick<GroupKeyPorts['keyring'], 'putGroupKeys' | 'readGroupKeys'>
  readonly announcements: Pick<GroupKeyPorts['announcements'], 'resealAnnouncementIfNeeded'>
  readonly groupState: Pick<GroupKeyPorts['groupState'], 'clearKeyRecovery'>
}

export type KeyDistribution = ReturnType<typeof createKeyDistribution>

/** What the owner of a normal group does so that its members, and they alone, have its keys. */
export function createKeyDistribution(
  { engine, gateway, keyring, announcements, groupState }: KeyDistributionPorts,
  debts: KeyDebtBook,
  { planFor, give, logFailure }: KeyServing,
) {
  const inTurn = createKeyedQueue()
  const replacing = createKeyedQueue()
  const placeOf = ({ did }: DeviceSession, groupId: string): string => `${didKey(did)}/${groupId}`

  function checkAccount(self: DeviceSession): void {
    if (!engine.sameAccount(self)) throw new Error('group key account changed')
  }

  /**
   * A new key never stays at epoch 1: there it stands beside that of epoch 0, from which the next
   * member's key would be derived.
   */
  async function raiseEpoch(groupId: string, from: number): Promise<number> {
    let epoch = from
    do {
      const { newEpoch } = await gateway.rekeyGroup(groupId, epoch)
      if (newEpoch <= epoch) throw new AppCoreError('ERR_GROUP_EPOCH', 'the epoch was not raised')
      epoch = newEpoch
    } while (epoch < 2)
    return epoch
  }

  /** A key that nobody can derive from an older one. These removals are then done with. */
  async function putFreshKey(
    self: DeviceSession,
    groupId: string,
    epoch: number,
    removals: readonly NotedMember[] = [],
  ): Promise<void> {
    checkAccount(self)
    await keyring.putGroupKeys(self.did, groupId, [{ epoch, key: newGroupKey() }])
    await debts.keyReplaced(self.did, groupId, removals)
  }

  /** The keys are read first: whoever is a member after that may have all of them. */
  async function look(self: DeviceSession, groupId: string): Promise<View> {
    const held = await keyring.readGroupKeys(self.did, groupId)
    const members = await gateway.listMembers(groupId)
    checkAccount(self)
    const active = members.filter(
      ({ status, memberRef, joinedEpoch }) =>
        status === 'active' && !debts.isGone(groupId, didKey(memberRef), joinedEpoch),
    )
    return {
      held,
      reach: Math.max(...held.map(({ epoch }) => chainPosition('normal', epoch))),
      joins: joinEpochsOf(members),
      active: new Map(active.map((row) => [didKey(row.memberRef), row])),
    }
  }

  const planIn = (self: DeviceSession, groupId: string, { held, joins }: View, to: GroupMember) =>
    planFor(self, groupId, held, { did: to.memberRef, member: membershipOf(to) }, joins)

  /** Nobody's key leads to the one that the member came in with. */
  const isStranded = (self: DeviceSession, groupId: string, view: View, to: GroupMember): boolean =>
    to.joinedEpoch > view.reach && planIn(self, groupId, view, to).derived.length === 0

  /** Of two who want it for the same removals, the second finds them done with. */
  const replaceKey = (
    self: DeviceSession,
    groupId: string,
    removals: readonly NotedMember[],
  ): Promise<void> =>
    replacing(placeOf(self, groupId), async () => {
      if (removals.length > 0 && !(await debts.hasOpen(self.did, groupId, removals))) return
      const group = await gateway.getGroup(groupId)
      if (!group || group.dissolved) throw new AppCoreError('ERR_GROUP_GONE', 'no new key for it')
      await putFreshKey(self, groupId, await raiseEpoch(groupId, group.keyEpoch), removals)
    })

  /** Answers who has been given their keys. */
  async function payDebts(self: DeviceSession, groupId: string): Promise<ReadonlySet<string>> {
    if (!engine.connected()) return NOBODY
    const { owed, removed } = await debts.read(self.did, groupId)
    if (owed.size + removed.size === 0) return NOBODY
    const view = await look(self, groupId)
    if (view.held.length === 0) return NOBODY
    const { active } = view
    const due = [...active].filter(([member]) => owed.has(member) || owed.has(EVERYONE))

    const gone = [...removed].filter(([member]) => !active.has(member))
    if (gone.length > 0 || due.some(([, member]) => isStranded(self, groupId, view, member))) {
      try {
        await replaceKey(self, groupId, gone)
        return payDebts(self, groupId)
      } catch (error) {
        // The others need the present key all the same.
        logFailure(groupId, error)
      }
    }

    const paid = new Set<string>()
    await mapConcurrent(due, MEMBERS_AT_ONCE, async ([member, row]) => {
      if (!engine.connected() || !engine.sameAccount(self)) return
      const isNew = owed.has(member) || row.joinedEpoch > view.reach
      // Whoever was there before has the older keys.
      const plan = isNew
        ? planIn(self, groupId, view, row)
        : { give: view.held.slice(-1), derived: [] }
      try {
        if (await give(self, groupId, row.memberRef, plan)) paid.add(member)
      } catch (error) {
        logFailure(groupId, error)
      }
    })
    checkAccount(self)
    const unpaid = due.map(([member]) => member).filter((member) => !paid.has(member))
    await debts.settle(self.did, groupId, {
      owed: [...owed].filter(
        (note) =>
          note[0] === EVERYONE || paid.has(note[0]) || (!active.has(note[0]) && debts.isOver(note)),
      ),
      removed: [...removed].filter((note) => active.has(note[0]) && debts.isOver(note)),
      stillOwed: unpaid,
    })
    return paid
  }

  /** Without its first key nobody knows of the group, and so they cannot ask for it. */
  const later = createLaterTries(async (groupId) => {
    const self = engine.session()
    if (self) await settleDebts(self, groupId)
  })

  /** Never fails: what could not be done is done later, or at the next sync. */
  async function settleDebts(self: DeviceSession, groupId: string): Promise<ReadonlySet<string>> {
    let paid = NOBODY
    let isLeft = true
    try {
      paid = await inTurn(placeOf(self, groupId), () => payDebts(self, groupId))
      const { owed, removed } = await debts.read(self.did, groupId)
      isLeft = owed.size + removed.size > 0
    } catch (error) {
      logFailure(groupId, error)
    }
    if (engine.sameAccount(self)) later.note(groupId, isLeft && engine.connected())
    return paid
  }

  return {
    settleDebts,

    /** Soon, however rarely it is tried by now for somebody who has no device yet. */
    settleSoon(groupId: string): void {
      later.note(groupId, false)
      later.note(groupId, engine.connected())
    },

    replaceKey,
    /** For when the account goes. */
    forgetLaterDebts: later.forget,

    /** Reaches the key that whoever joined last came in with. False where none leads there. */
    async followLastJoin(self: DeviceSession, groupId: string): Promise<boolean> {
      const view = await look(self, groupId)
      const last = [...view.active.values()]
        .toSorted((a, b) => a.joinedEpoch - b.joinedEpoch)
        .at(-1)
      if (!last || last.joinedEpoch <= view.reach) return true
      const { derived } = planIn(self, groupId, view, last)
      await keyring.putGroupKeys(self.did, groupId, derived)
      return derived.length > 0
    },

    /** Somebody has been given all that they were owed, in another way. */
    async notePaid(self: DeviceSession, groupId: string, did: string): Promise<void> {
      const { owed } = await debts.read(self.did, groupId)
      const notes = [...owed].filter(([member]) => member === didKey(did))
      if (notes.length > 0) await debts.settle(self.did, groupId, { owed: notes })
    },

    /**
     * To be called before the store is asked to let them in, or the group is made: then they get its
     * keys whatever happens. Without a key, a member never learns of the group.
     */
    async oweGroupKeys(groupId: string, memberDids: readonly string[]): Promise<void> {
      const self = engine.session()
      if (self) await debts.owe(self.did, groupId, memberDids.map(didKey))
    },

    /** To be called before the store is asked to remove the member, of a group of either kind. */
    async noteMemberRemoval(groupId: string, memberDid: string): Promise<void> {
      const self = engine.session()
      if (self) await debts.noteRemoval(self.did, groupId, didKey(memberDid))
    },

    /** Gives the newest key to these accounts. Never fails. */
    async distributeGroupKey(
      groupId: string,
      memberDids: readonly string[],
      includeSelf = false,
    ): Promise<void> {
      const self = engine.session()
      if (!self) return console.warn('[relay-service] 未启动,群钥未下发')
      const own = didKey(self.did)
      const members = memberDids.map(didKey).filter((member) => includeSelf || member !== own)
      try {
        await debts.owe(self.did, groupId, members)
      } catch (error) {
        logFailure(groupId, error)
      }
      await settleDebts(self, groupId)
    },

    /**
     * After the store has removed a member, and has answered `newEpoch`. That gets no key: another own
     * device may remove them at the same moment, and of two keys for one epoch, members have only one.
     */
    async rotateGroupKeyAfterKick(
      groupId: string,
      newEpoch: number,
      removedDid: string,
    ): Promise<void> {
      const self = engine.session()
      if (!self) return
      const removed = didKey(removedDid)
      debts.noteGone(groupId, removed, newEpoch)
      const findNotes = async () =>
        [...(await debts.read(self.did, groupId)).removed].filter(([did]) => did === removed)
      if ((await findNotes()).length === 0) await debts.noteRemoval(self.did, groupId, removed)
      const done = await findNotes()
      const isDone = async () => !(await debts.hasOpen(self.did, groupId, done))
      let failure: unknown
      try {
        await replacing(placeOf(self, groupId), async () => {
          // A text that was written meanwhile has had the key replaced.
          if (await isDone()) return
          await putFreshKey(self, groupId, await raiseEpoch(groupId, newEpoch), done)
        })
      } catch (error) {
        // The group may have gone on. The note is still there: the key is replaced with the other debts.
        console.warn('[relay-service] 群钥代次未能再升:', messageOf(error))
        failure = error
      }
      await settleDebts(self, groupId)
      if (failure && !(await isDone())) throw failure
    },

    /** For want of any key. Of several devices that try, one succeeds. Never fails. */
    async ownerRekey(groupId: string, currentEpoch: number): Promise<void> {
      const self = engine.session()
      if (!self) return
      try {
        await putFreshKey(self, groupId, await raiseEpoch(groupId, currentEpoch))
        await settleDebts(self, groupId)
        void announcements.resealAnnouncementIfNeeded(self.did, groupId, false).catch(() => {})
        groupState.clearKeyRecovery(groupId)
      } catch (error) {
        console.warn('[relay-service] 群主重钥失败(下轮重试):', messageOf(error))
      }
    },
  }
}
