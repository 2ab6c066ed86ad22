import { messageOf } from '../../../lib/index.ts'
import type { GroupKeys } from '../keys/index.ts'
import { inBackground } from './background.ts'
import type { GroupConversations } from './conversations.ts'
import type { NewNormalGroup } from './normal/normal-group.ts'

export interface GroupFormInput {
  readonly private: boolean
  readonly ownerDid: string
  /** Made before, so that a second attempt makes the same group. */
  readonly groupId: string
  readonly name: string
  /** Without the owner. Nobody is added to a privacy group. */
  readonly memberDids: readonly string[]
  readonly avatarUri?: string
}

export interface GroupCreationPorts
  extends Pick<GroupConversations, 'addGroupConversation'>,
    Pick<GroupKeys, 'oweGroupKeys' | 'distributeGroupKey'> {
  /** Gives the reference by which all members find the picture. */
  uploadGroupAvatarUri(uri: string): Promise<string>
  /** If it returns, the group is made without a picture. */
  onAvatarFailure(text: string): void
  createGroup(group: NewNormalGroup): Promise<{ readonly groupId: string }>
  createPrivacyGroup(
    ownerDid: string,
    name: string,
    avatarRef?: string,
    groupId?: string,
  ): Promise<{ readonly convId: string }>
  setGroupAvatar(groupId: string, uri: string): void
  broadcastGroupSystemMessage(groupId: string, text: string): unknown
  /** The account's other devices read its index again. */
  sendMyGroupsSyncNotice(): unknown
}

/** Makes the group that a form describes, and gives its conversation. */
export async function createGroupFromForm(
  ports: GroupCreationPorts,
  input: GroupFormInput,
): Promise<string> {
  const { ownerDid, groupId, name, memberDids, avatarUri } = input

  async function uploadAvatar(uri: string): Promise<string | undefined> {
    try {
      return await ports.uploadGroupAvatarUri(uri)
    } catch (error) {
      const kind = input.private ? '隐私群' : '群'
      console.warn(`[group-new] ${kind}头像上传失败(仅本地生效):`, messageOf(error))
      ports.onAvatarFailure('头像上传失败')
    }
  }

  const avatarRef = avatarUri ? await uploadAvatar(avatarUri) : undefined
  const showAvatar = () => avatarUri && ports.setGroupAvatar(groupId, avatarUri)

  if (input.private) {
    const { convId } = await ports.createPrivacyGroup(ownerDid, name, avatarRef, groupId)
    showAvatar()
    inBackground('group-new', ports.sendMyGroupsSyncNotice)
    return convId
  }
  // Without the key, a member never learns of the group: that must outlive the program.
  await ports.oweGroupKeys(groupId, memberDids)
  await ports.createGroup({ ownerDid, name, memberDids, avatarRef, groupId })
  showAvatar()
  const convId = ports.addGroupConversation(groupId, name)
  inBackground('group-new', () => ports.broadcastGroupSystemMessage(groupId, '群主创建了群聊'))
  inBackground('group-new', () => ports.distributeGroupKey(groupId, memberDids))
  inBackground('group-new', ports.sendMyGroupsSyncNotice)
  return convId
}
