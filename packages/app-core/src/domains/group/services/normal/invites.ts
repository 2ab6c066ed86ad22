import { canonicalDid } from '../../../../lib/index.ts'
import { checkNotCancelled, inviteFailure } from '../invites/invite-failure.ts'
import type { NormalGroupPorts } from './ports.ts'

const FIRST_VERSION = 1
const LAST_VERSION = 2 ** 32 - 1

/** The versions of a normal group's invite. Each one ends those before it. */
export function createInviteVersions({ gateway, setGroupInviteExpiry }: NormalGroupPorts) {
  async function readGroup(groupId: string, selfDid: string, signal?: AbortSignal) {
    const group = await gateway.getGroup(groupId, { foreground: true })
    checkNotCancelled(signal)
    if (!group || group.dissolved) throw inviteFailure('ERR_NOT_FOUND')
    const { ownerDid, inviteVer } = group
    const isOwner = ownerDid !== '' && canonicalDid(ownerDid) === canonicalDid(selfDid)
    return { inviteVer, isOwner }
  }

  async function issue(groupId: string, ver: number, selfDid: string): Promise<number> {
    await gateway.putInviteToken(groupId, ver, 0, selfDid)
    setGroupInviteExpiry(selfDid, groupId, { ver, found: true, expiry: 0, revision: '0' })
    return ver
  }

  return {
    /** 0 where there is none, and only the owner could make one. */
    async ensureInvite(groupId: string, selfDid: string, signal?: AbortSignal): Promise<number> {
      const { inviteVer, isOwner } = await readGroup(groupId, selfDid, signal)
      if (inviteVer > 0 || !isOwner) return inviteVer
      return await issue(groupId, FIRST_VERSION, selfDid)
    },

    async regenerateInvite(
      groupId: string,
      expectedVer: number,
      selfDid: string,
      signal?: AbortSignal,
    ): Promise<number> {
      const { inviteVer, isOwner } = await readGroup(groupId, selfDid, signal)
      if (!isOwner) throw inviteFailure('ERR_NOT_OWNER')
      const isNext = Number.isInteger(expectedVer) && expectedVer >= 0 && expectedVer < LAST_VERSION
      if (expectedVer !== inviteVer || !isNext) throw inviteFailure('ERR_INVITE_VERSION_CHANGED')
      return await issue(groupId, expectedVer + 1, selfDid)
    },
  }
}
