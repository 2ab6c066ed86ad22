import type { AppCore } from '@quorl/app-core/api'
import { canonicalDid } from '@quorl/app-core/lib'
import {
  GROUP_MAX_SELECTED_CONTACTS,
  GROUP_NAME_MAX_LENGTH,
} from '../../../../bridge/groups/index.ts'
import type { AccountData } from '../../../account/data/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { createPickerContacts } from '../picker-contacts.ts'

const refuse = (code: `ERR_${string}`): never => {
  throw new DesktopSessionError(code)
}

/** The group that a form asks for. */
export interface GroupCreateInput {
  readonly groupId: string
  readonly kind: 'group' | 'privacy'
  readonly name: string
  readonly selectedContactIds: readonly string[]
  readonly avatarRef?: string
  /** Whether it was tried before, so that the group may be there already. */
  readonly retry: boolean
}

export type GroupCreationPort = ReturnType<typeof createDesktopGroupCreationData>

/** What an account offers to a form that makes a group. */
export function createDesktopGroupCreationData(
  { messages }: Pick<AppCore, 'messages'>,
  data: AccountData,
) {
  const { accountDid, groups } = data
  const { services } = groups
  const contacts = createPickerContacts(data)

  const isIdentified = async (groupId: string) =>
    (await services.gk.getGk(accountDid, groupId)) !== undefined

  /** The conversation of a group that an earlier attempt has made, if it has got that far. */
  async function findMade(groupId: string, kind: GroupCreateInput['kind']) {
    const conversation = messages
      .snapshot()
      .find((each) => each.groupId === groupId && each.kind === kind)
    const isComplete =
      conversation &&
      services.groups.getMyGroup(groupId)?.role === 'owner' &&
      (await services.keys.currentGroupKey(accountDid, groupId)) &&
      (kind === 'group' || (await isIdentified(groupId)))
    if (isComplete) return conversation.id
    const stored =
      kind === 'privacy'
        ? await services.readPrivacyGroup(groupId)
        : await services.gateway.getGroup(groupId, { foreground: true })
    // The store has it, but this device lacks what only the first attempt had.
    return stored ? refuse('ERR_GROUP_CREATE_INCOMPLETE') : undefined
  }

  function checkedName(written: string): string {
    const name = written.trim()
    if (!name) refuse('ERR_GROUP_NAME_REQUIRED')
    if (name.length > GROUP_NAME_MAX_LENGTH) refuse('ERR_GROUP_NAME_TOO_LONG')
    return name
  }

  function membersOf({ kind, selectedContactIds }: GroupCreateInput): Promise<string[]> | [] {
    const { size } = new Set(selectedContactIds)
    if (size > GROUP_MAX_SELECTED_CONTACTS) refuse('ERR_GROUP_MEMBER_LIMIT')
    if (kind === 'privacy') return size > 0 ? refuse('ERR_FORBIDDEN') : []
    return size > 0 ? contacts.didsOf(selectedContactIds) : refuse('ERR_GROUP_MEMBERS_REQUIRED')
  }

  return {
    newGroupId: groups.newGroupId,
    findContacts: contacts.find,
    watchContacts: contacts.watch,

    /** Gives the group's conversation. */
    async submit(input: GroupCreateInput): Promise<string> {
      const { groupId, kind, avatarRef, retry } = input
      await groups.ready()
      const name = checkedName(input.name)
      const made = retry ? await findMade(groupId, kind) : undefined
      if (made !== undefined) return made
      const conversationId = await groups.create(
        {
          private: kind === 'privacy',
          ownerDid: canonicalDid(accountDid),
          groupId,
          name,
          memberDids: await membersOf(input),
          avatarUri: avatarRef,
        },
        {
          uploadGroupAvatarUri: async (ref) => ref, // the form has uploaded it
          onAvatarFailure: () => refuse('ERR_GROUP_AVATAR_UPLOAD'),
        },
      )
      if (kind === 'privacy' && !(await isIdentified(groupId))) {
        refuse('ERR_GROUP_CREATE_INCOMPLETE')
      }
      return conversationId
    },
  }
}
