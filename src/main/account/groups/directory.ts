import type {
  createGroupInviteJoin,
  createGroupUiCommands,
  GroupCreationPorts,
  GroupFormInput,
  GroupInviteJoinPorts,
} from '@quorl/app-core/domains/group/services'
import type { GroupRecord } from '@quorl/app-core/gateways'
import type { DesktopGroupRuntime, GroupFacts } from './group-runtime.ts'
import type { DesktopGroupServices } from './group-services.ts'

type GroupUiCommands = ReturnType<typeof createGroupUiCommands>

/** What windows ask of the account's groups, and what they do there. */
export interface GroupDirectory extends GroupUiCommands {
  readonly facts: GroupFacts
  readonly services: DesktopGroupServices
  readonly edit: DesktopGroupRuntime['edit']

  /** Completes when this device's groups are known, or fails. */
  ready(): Promise<void>
  /** Brings the groups in line with what the account did elsewhere. */
  restore(): Promise<void>
  /** Keeps the groups of a list fresh until the answer is called. */
  watchGroupList(): () => void

  newGroupId(): string
  /** Gives the new group's conversation. `onAvatarFailure` may refuse to go on without a picture. */
  create(
    input: GroupFormInput,
    picture: Pick<GroupCreationPorts, 'uploadGroupAvatarUri' | 'onAvatarFailure'>,
  ): Promise<string>
  joinWith(
    showPreview: GroupInviteJoinPorts['showPreview'],
    getGroup?: (groupId: string) => Promise<GroupRecord | null>,
  ): ReturnType<typeof createGroupInviteJoin>

  /** From a privacy group, by their key. */
  removeAnonymousMember(groupId: string, signPub: string): Promise<unknown>
  /** Shows all members a notice. */
  tellGroup(groupId: string, text: string): void
}
