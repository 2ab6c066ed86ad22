import type { GroupState } from '../../message/chat/runtime/index.ts'
import type { GroupKeys } from '../keys/index.ts'
import { inBackground } from './background.ts'
import type { NormalGroupService } from './normal/normal-group.ts'

export interface GroupUiPorts
  extends Pick<GroupState, 'admitMembers'>,
    Pick<
      GroupKeys,
      'oweGroupKeys' | 'distributeGroupKey' | 'noteMemberRemoval' | 'rotateGroupKeyAfterKick'
    > {
  readonly group: Pick<
    NormalGroupService,
    'addGroupMembers' | 'resolveGroupApplication' | 'removeGroupMember'
  >
}

type Admitted = Parameters<GroupState['admitMembers']>[1]

/**
 * Changes of a normal group's members, each with the change of keys that goes with it. That is noted
 * before the store is asked: a program that dies in between makes up for it at the next sync.
 */
export function createGroupUiCommands({ group, ...ports }: GroupUiPorts) {
  const admit = (groupId: string, members: Admitted, announcement: string | null): void =>
    inBackground('group', () => ports.admitMembers(groupId, members, announcement ?? undefined))

  /** The store may have done it all the same: then the keys follow, though nobody heard of it. */
  async function change<T>(groupId: string, write: () => Promise<T>): Promise<T> {
    try {
      return await write()
    } catch (error) {
      inBackground('group', () => ports.distributeGroupKey(groupId, []))
      throw error
    }
  }

  return {
    async addMembers(groupId: string, memberDids: readonly string[]): Promise<void> {
      if (memberDids.length === 0) return
      await ports.oweGroupKeys(groupId, memberDids)
      const { added, announcement } = await change(groupId, () =>
        group.addGroupMembers(groupId, memberDids),
      )
      const members = added.map(({ did, epoch }) => ({
        did,
        known: { active: true, joinedEpoch: epoch, source: 'owner-add' },
      }))
      admit(groupId, members, announcement)
    },

    async resolveApplication(
      groupId: string,
      applicantDid: string,
      approve: boolean,
    ): Promise<void> {
      if (approve) await ports.oweGroupKeys(groupId, [applicantDid])
      const { announcement } = await change(groupId, () =>
        group.resolveGroupApplication(groupId, applicantDid, approve),
      )
      if (approve) admit(groupId, [{ did: applicantDid }], announcement)
    },

    /** Fails where the others could not be given a new key yet. The member is out all the same. */
    async removeMember(groupId: string, memberDid: string): Promise<void> {
      await ports.noteMemberRemoval(groupId, memberDid)
      const epoch = await change(groupId, () => group.removeGroupMember(groupId, memberDid))
      await ports.rotateGroupKeyAfterKick(groupId, epoch, memberDid)
    },
  }
}
