import type { GroupRecord } from '../../../gateways/index.ts'
import { AppCoreError, bytesToHex, messageOf } from '../../../lib/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import { chainPosition, firstReadableEpoch } from '../key-chain.ts'
import type { GroupKey } from '../membership.ts'
import { pendingGroupWork } from '../pending-group-work.ts'
import { GroupKeyConflictError, groupKindOf } from '../records/index.ts'
import { decodeKeyDistFrame, type KeyDistFrame } from '../traffic/index.ts'
import type { KeyDistribution } from './distribution.ts'
import type { KeyExchange } from './key-exchange.ts'
import { type GroupKeyRequests, JOIN_NEED } from './key-requests.ts'
import type { GroupKeyPorts } from './ports.ts'
import { gateKeyOf, scopeOf } from './recovery.ts'
import { isSameAccount } from './serving.ts'

const KEY_BYTES = 32
const GROUP_ID = /^[0-9a-f]{32}$/

function readFrame(body: Uint8Array): KeyDistFrame | undefined {
  try {
    const frame = decodeKeyDistFrame(body)
    return GROUP_ID.test(frame.groupId) && frame.key.length === KEY_BYTES ? frame : undefined
  } catch {
    return undefined
  }
}

/** Takes the keys of normal groups that members send, and brings the group up to date with them. */
export function createGroupKeyDist(
  ports: GroupKeyPorts,
  requests: GroupKeyRequests,
  { membersToAsk, requestGroupKey, sayArrival }: KeyExchange,
  { followLastJoin, ownerRekey }: KeyDistribution,
) {
  const {
    engine,
    gateway,
    groups,
    keyring,
    announcements,
    groupState,
    timeline,
    services,
    keyRecoveryGate,
    traffic,
  } = ports
  const { appliedKeyRecovery: applied } = groupState
  /** Keys of one group come in numbers. */
  const groupOnce = pendingGroupWork<string, GroupRecord | null>()

  const refuse = (groupId: string, why: unknown): void =>
    console.warn(`[relay-service] GroupKeyDist 拒收 group=${groupId.slice(0, 8)}`, why)

  /** A member gives no key that the group has not reached: it would stay the newest one for good. */
  async function mayPassOn(
    senderDid: string,
    { keyEpoch }: GroupRecord,
    frame: KeyDistFrame,
  ): Promise<boolean> {
    if (frame.keyEpoch > keyEpoch) return false
    try {
      return (await gateway.checkGroupMember(frame.groupId, senderDid)).isMember
    } catch {
      return false
    }
  }

  /** What is here may be from before the account was removed and came back on another device. */
  async function hasPresentKey(
    { did }: DeviceSession,
    groupId: string,
    { epoch }: GroupKey,
  ): Promise<boolean> {
    const own = await gateway.getMembership(groupId, did)
    return !own || chainPosition('normal', epoch) >= firstReadableEpoch(own)
  }

  /**
   * Anybody in the group could send each of the others another key, and the newest is the one that is
   * written with. So whoever has a key follows the joins by themselves, and gets the next one from the
   * owner. From members they take what they have asked for: a newer key only to read with, until a
   * second one gives the same.
   */
  async function useOf(
    self: DeviceSession,
    senderDid: string,
    { groupId, keyEpoch, key }: KeyDistFrame,
  ): Promise<'keep' | 'lend' | undefined> {
    const newest = (await keyring.readGroupKeys(self.did, groupId)).at(-1)
    if (!newest || isSameAccount(senderDid, self.did)) return 'keep'
    if (!(await hasPresentKey(self, groupId, newest))) return 'keep'
    const scope = scopeOf(self, groupId)
    const hasAsked = await requests.hasAsked(scope, senderDid, keyEpoch)
    if (keyEpoch < newest.epoch) return hasAsked ? 'keep' : undefined
    await followLastJoin(self, groupId)
    const held = await keyring.readGroupKeys(self.did, groupId)
    if (held.some(({ epoch }) => epoch === keyEpoch)) return
    if (await requests.isAnswering(scope, senderDid, keyEpoch)) return 'keep'
    if (!hasAsked) return
    const entry = { epoch: keyEpoch, key }
    return (await keyring.lendGroupKey(self.did, groupId, entry, senderDid)) > 1 ? 'keep' : 'lend'
  }

  /** A key that was on its way when the account left does not bring the group back. */
  async function belongs({ did }: DeviceSession, groupId: string): Promise<boolean> {
    if (groups.getMyGroup(groupId)) return true
    return (await gateway.checkGroupMember(groupId, did)).isMember
  }

  async function readAnnouncement(
    self: DeviceSession,
    group: GroupRecord,
    { groupId, announcement }: KeyDistFrame,
  ): Promise<void> {
    if (!announcement) return
    await announcements.applyAnnouncement(self.did, groupId, group)
    const { epoch, key } = announcement
    if (await announcements.acceptAnnouncementKey(self.did, groupId, epoch, key)) {
      await announcements.applyAnnouncement(self.did, groupId, group)
    }
  }

  /** Whoever was removed and let in again may write, though their last words are still to be read. */
  async function endRemoval({ did }: DeviceSession, groupId: string): Promise<void> {
    if (!groups.isGroupEnding(groupId)) return
    const own = await gateway.checkGroupMember(groupId, did).catch(() => undefined)
    if (own?.isMember) groups.setGroupEnding(groupId, false)
  }

  /** The group is one of the account's from now on, if it was not, and its key is no longer missing. */
  function enterGroup(self: DeviceSession, group: GroupRecord, keyEpoch: number): void {
    const { groupId, name, ownerDid } = group
    const role = isSameAccount(ownerDid, self.did) ? 'owner' : 'member'
    // That of an earlier stay may still be on its way out.
    const neededAt = groups.getMyGroup(groupId) ? undefined : engine.serverTimeNow()
    groups.upsertMyGroup({ groupId, role, joinedAt: 0 })
    timeline.addGroupConversation(groupId, name, 'group', neededAt)
    groupState.clearKeyRecovery(groupId)
    keyRecoveryGate.clear(gateKeyOf(self, groupId, keyEpoch))
    void requests
      .received(scopeOf(self, groupId), keyEpoch, group.keyEpoch)
      .catch((error) => console.warn('[group-key-requests]', messageOf(error)))
    traffic().refreshGroupSubs()
  }

  /** What waited for the key: texts to be sent, and messages to be read. */
  function followKey(recordKey: string, groupId: string): void {
    const forget = () => {
      if (applied.get(recordKey) === work) applied.delete(recordKey)
    }
    const work: Promise<void> = Promise.all([
      traffic().pullGroup(groupId),
      timeline.flushOutboxForGroup(groupId),
    ]).then(
      ([hasPulled]) => {
        if (hasPulled === false) forget()
      },
      (error) => {
        forget()
        console.warn('[relay-service] group key recovery failed:', messageOf(error))
      },
    )
    applied.set(recordKey, work)
  }

  /** Nobody waits for it. */
  function pullBehind(groupId: string): void {
    traffic()
      .pullGroup(groupId)
      .catch((error: unknown) => {
        console.warn('[relay-service] 入群后拉群失败:', messageOf(error))
      })
  }

  return {
    /** Fails where the store cannot be asked: the message is then tried again. */
    async ingestGroupKey(sender16: Uint8Array, body: Uint8Array): Promise<void> {
      const self = engine.session()
      const frame = readFrame(body)
      if (!self || !frame) return
      const { groupId, keyEpoch, key } = frame
      const kind = await groupKindOf(ports, self.did, groupId)
      if (!kind) throw new AppCoreError('ERR_GROUP_KIND', 'the group cannot be told now')
      if (kind !== 'normal') return refuse(groupId, 'a key for a privacy group')

      const scope = scopeOf(self, groupId)
      const recordKey = `${scope}/${keyEpoch}`
      // What a program that died in between had kept of the group still has to be followed.
      const known = (await keyring.readGroupKeys(self.did, groupId)).find(
        ({ epoch }) => epoch === keyEpoch,
      )
      const isHeld = groups.getMyGroup(groupId) !== undefined && known !== undefined
      if (!isHeld) applied.delete(recordKey)
      const isOther = known !== undefined && bytesToHex(known.key) !== bytesToHex(key)
      const isNews =
        frame.announcement !== undefined && !announcements.getAnnouncement(groupId).plain
      // Of each key that another own device gives to others, a copy comes here.
      if (applied.has(recordKey) && !isOther && !isNews) return

      const group = await groupOnce(scope, () => gateway.getGroup(groupId))
      if (!engine.sameAccount(self)) return
      if (!group) return refuse(groupId, 'no such group')
      if (!(await belongs(self, groupId))) return refuse(groupId, 'the account is no member')
      // The owner's word counts. A member may pass on a key that is missing here.
      const sender = `did:vq:${bytesToHex(sender16)}`
      const isOwners = isSameAccount(sender, group.ownerDid)
      if (!isOwners && (isHeld || !(await mayPassOn(sender, group, frame)))) {
        return refuse(groupId, '[group-key-dist] 群钥非本群群主/在册成员下发,拒收')
      }
      const use = isOwners || known ? 'keep' : await useOf(self, sender, frame)
      if (!use) return refuse(groupId, 'nobody has asked for it')
      if (!engine.sameAccount(self)) return
      if (use === 'lend') return pullBehind(groupId)
      const entry = { epoch: keyEpoch, key }
      try {
        if (isOwners) await keyring.putOwnersGroupKey(self.did, groupId, entry)
        else await keyring.putGroupKeys(self.did, groupId, [entry])
      } catch (error) {
        if (error instanceof GroupKeyConflictError) return refuse(groupId, error.message)
        throw error
      }
      if (!engine.sameAccount(self)) return
      if (isOther) applied.delete(recordKey)
      await endRemoval(self, groupId)
      await readAnnouncement(self, group, frame)
      if (!engine.sameAccount(self)) return
      void services.confirmInviteApplication(self.did, groupId, group.name).catch(() => {})
      if (applied.has(recordKey)) return
      enterGroup(self, group, keyEpoch)
      followKey(recordKey, groupId)
      // Two own devices made a key at once, and members may have either. Only one makes the next.
      if (isOther && isSameAccount(self.did, group.ownerDid)) {
        void ownerRekey(groupId, group.keyEpoch)
      }
    },

    /** After the account has joined by an invitation: its messages can be read once the owner answers. */
    async onGroupJoined(groupId: string, ownerDid?: string): Promise<void> {
      traffic().refreshGroupSubs()
      const self = engine.session()
      if (!self) return
      await sayArrival(self, groupId)
      const scope = scopeOf(self, groupId)
      await requests.rejoined(scope)
      if (ownerDid) {
        await requests.round({
          scope,
          need: JOIN_NEED,
          candidates: [ownerDid, ...(await membersToAsk(self, groupId))],
          stillNeeded: () => engine.sameAccount(self),
          publish: (peer) => requestGroupKey(self, groupId, peer),
        })
      }
      if (engine.sameAccount(self)) pullBehind(groupId)
    },
  }
}
