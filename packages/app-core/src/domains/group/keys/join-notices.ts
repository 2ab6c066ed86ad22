import { b64ToHex, didKey, sleep } from '../../../lib/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import { pendingGroupWork } from '../pending-group-work.ts'
import type { GroupKeyPorts } from './ports.ts'
import { isSameAccount, type KeyServing } from './serving.ts'
import { makeRoom } from './small-table.ts'

/** By then the group has the notice of another device that answers as well. */
const TURN_MS = 3_000
const MAX_HEARD = 256

/** Somebody who has come by a card, and the epoch that began with it. */
interface Newcomer {
  readonly did: string
  readonly joinedEpoch: number
}

export type JoinNotices = ReturnType<typeof createJoinNotices>

/** An owner's devices all hear that somebody has come by a card. One of them tells the group. */
export function createJoinNotices(
  ports: GroupKeyPorts,
  { logFailure }: Pick<KeyServing, 'logFailure'>,
) {
  const tellOnce = pendingGroupWork<string, void>()
  /** What other own devices have told: by group and text, the epoch that it was sealed under. */
  const heard = new Map<string, number>()
  const placeOf = (groupId: string, text: string): string => `${groupId}|${text}`

  /** Programs that know of no turns speak at once, so only a device that is alone need not wait. */
  async function turnOf({ did, deviceId }: DeviceSession): Promise<number> {
    const devices = (await ports.storeListDevices(did)).filter(({ revoked }) => !revoked)
    const before = devices.filter((other) => b64ToHex(other.deviceId) < deviceId)
    return devices.length > 1 ? before.length + 1 : 0
  }

  /** Also by a notice in other words, such as that the owner has let them in. */
  const isTold = (groupId: string, label: string, { joinedEpoch }: Newcomer): boolean =>
    [...heard].some(
      ([place, epoch]) =>
        epoch >= joinedEpoch && place.startsWith(placeOf(groupId, '')) && place.includes(label),
    )

  async function tell(self: DeviceSession, groupId: string, newcomer: Newcomer): Promise<void> {
    const { did, joinedEpoch } = newcomer
    const isKnown = () => ports.hasAnnouncedJoin(self.did, groupId, did, joinedEpoch)
    if (await isKnown()) return
    const [label, turn] = await Promise.all([
      ports.memberLabel(did),
      turnOf(self).catch(() => 1), // nobody knows whether it is alone
    ])
    if (turn > 0) {
      await sleep(turn * TURN_MS)
      // This device may have been away when it was told.
      await ports.pullGroup(groupId).catch((error: unknown) => logFailure(groupId, error))
    }
    if (!ports.sameAccount(self) || (await isKnown())) return
    await ports.markAnnouncedJoin(self.did, groupId, did, joinedEpoch)
    if (!ports.sameAccount(self) || isTold(groupId, label, newcomer)) return
    await ports.broadcastGroupSystem(groupId, `${label} 通过邀请链接加入群组`)
  }

  return {
    /** The owner's first answer to somebody is when the group learns of them, each time they come. */
    async announceJoin(self: DeviceSession, groupId: string, newcomer: Newcomer): Promise<void> {
      const group = await ports.getGroup(groupId)
      if (!group || !ports.sameAccount(self) || !isSameAccount(group.ownerDid, self.did)) return
      if (isSameAccount(newcomer.did, self.did)) return
      const stay = `${groupId}|${didKey(newcomer.did)}|${newcomer.joinedEpoch}`
      tellOnce(stay, () => tell(self, groupId, newcomer)).catch((error) =>
        logFailure(groupId, error),
      )
    },

    /** Another device of the account has told the group something. */
    noteOwnNotice(groupId: string, text: string, keyEpoch: number): void {
      const place = placeOf(groupId, text)
      const last = heard.get(place) ?? -1
      heard.delete(place)
      makeRoom(heard, MAX_HEARD)
      heard.set(place, Math.max(last, keyEpoch))
    },
  }
}
