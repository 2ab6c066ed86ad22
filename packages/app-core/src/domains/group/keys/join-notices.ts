import { b64ToHex, didKey, sleep } from '../../../lib/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import { chainPosition } from '../key-chain.ts'
import { pendingGroupWork } from '../pending-group-work.ts'
import type { GroupKeyPorts } from './ports.ts'
import { isSameAccount, type KeyServing } from './serving.ts'

/** By then the group has the notice of another device that answers as well. */
const TURN_MS = 3_000

/** What tells a group of newcomers: who came by a card, was let in, or was taken in by the owner. */
const COMINGS = [/^(.+) 通过邀请链接加入群组$/, /^(.+) 加入了群组$/, /^群主添加了 (.+)$/]
/** Keep a name apart from the words around it, whichever way each is written. */
const ISOLATES = /[\u2068\u2069]/g

const newcomersIn = (notice: string): string[] =>
  COMINGS.flatMap((coming) => coming.exec(notice.replace(ISOLATES, ''))?.[1].split('、') ?? [])

/** Somebody who has come by a card, and the epoch that began with it. */
interface Newcomer {
  readonly did: string
  readonly joinedEpoch: number
}

export type JoinNotices = ReturnType<typeof createJoinNotices>

/** An owner's devices all hear that somebody has come by a card. One of them tells the group. */
export function createJoinNotices(
  { engine, gateway, announcedJoins, people, traffic }: GroupKeyPorts,
  { logFailure }: Pick<KeyServing, 'logFailure'>,
) {
  const tellOnce = pendingGroupWork<string, void>()
  /** What other own devices have told is being noted. */
  let noting: Promise<void> = Promise.resolve()

  /** Programs that know of no turns speak at once, so only a device that is alone need not wait. */
  async function turnOf({ did, deviceId }: DeviceSession): Promise<number> {
    const devices = (await engine.storeListDevices(did)).filter(({ revoked }) => !revoked)
    const before = devices.filter((other) => b64ToHex(other.deviceId) < deviceId)
    return devices.length > 1 ? before.length + 1 : 0
  }

  /**
   * Noted for good: they ask for keys again on each new computer. Other programs may write a name that
   * only this account has for them.
   */
  async function noteTold(groupId: string, told: readonly string[], keyEpoch: number) {
    const self = engine.session()
    if (!self) return
    for (const { memberRef, joinedEpoch, status } of await gateway.listMembers(groupId)) {
      const isLater = chainPosition('normal', joinedEpoch) > chainPosition('normal', keyEpoch)
      if (status !== 'active' || isLater) continue
      if (await announcedJoins.hasAnnouncedJoin(self.did, groupId, memberRef, joinedEpoch)) continue
      const names = await people.memberNames(memberRef)
      if (!names.some((name) => told.includes(name)) || !engine.sameAccount(self)) continue
      await announcedJoins.markAnnouncedJoin(self.did, groupId, memberRef, joinedEpoch)
    }
  }

  async function tell(self: DeviceSession, groupId: string, newcomer: Newcomer): Promise<void> {
    const { did, joinedEpoch } = newcomer
    const isKnown = () => announcedJoins.hasAnnouncedJoin(self.did, groupId, did, joinedEpoch)
    if (await isKnown()) return
    const [label, turn] = await Promise.all([
      people.memberLabel(did),
      turnOf(self).catch(() => 1), // nobody knows whether it is alone
    ])
    if (turn > 0) {
      await sleep(turn * TURN_MS)
      // This device may have been away when it was told.
      await traffic()
        .pullGroup(groupId)
        .catch((error: unknown) => logFailure(groupId, error))
      await noting
      // Whoever has gone by then is not said to come.
      const row = await gateway.getMembership(groupId, did).catch(() => null)
      if (row && (row.status !== 'active' || row.joinedEpoch !== joinedEpoch)) return
    }
    if (!engine.sameAccount(self) || (await isKnown())) return
    await announcedJoins.markAnnouncedJoin(self.did, groupId, did, joinedEpoch)
    if (!engine.sameAccount(self)) return
    await traffic().broadcastGroupSystem(groupId, `${label} 通过邀请链接加入群组`)
  }

  return {
    /** The owner's first answer to somebody is when the group learns of them, each time they come. */
    async announceJoin(self: DeviceSession, groupId: string, newcomer: Newcomer): Promise<void> {
      const group = await gateway.getGroup(groupId)
      if (!group || !engine.sameAccount(self) || !isSameAccount(group.ownerDid, self.did)) return
      if (isSameAccount(newcomer.did, self.did)) return
      const stay = `${groupId}|${didKey(newcomer.did)}|${newcomer.joinedEpoch}`
      tellOnce(stay, () => tell(self, groupId, newcomer)).catch((error) =>
        logFailure(groupId, error),
      )
    },

    /** Another device of the account has told the group something. */
    noteOwnNotice(groupId: string, text: string, keyEpoch: number): void {
      const told = newcomersIn(text)
      if (told.length === 0) return
      noting = noting
        .then(() => noteTold(groupId, told, keyEpoch))
        .catch((error) => logFailure(groupId, error))
    },
  }
}
