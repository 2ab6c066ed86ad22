import type { ChatScope } from '../chat/index.ts'
import { avatarsOf, createFormClient } from '../clients/form.ts'
import type { BridgeWorld } from '../clients/world.ts'
import type { BridgeResult } from '../contract/records.ts'
import { createGroupChatClient, type PackedGroupThreadHandle } from './group-chat-client.ts'
import type { GroupMediaScope } from './group-media.ts'
import type { GroupManagementClient, GroupMediaHandle, GroupsClient } from './groups.ts'

export interface PackedGroupsClient extends Omit<GroupsClient, 'chat'> {
  chat(scope: ChatScope): Promise<BridgeResult<PackedGroupThreadHandle>>
}

const language = () => navigator.languages[0] ?? navigator.language

export function createGroupsClients(open: BridgeWorld['open'], language: () => string) {
  const { chat, mentions, threadFor } = createGroupChatClient(open('group-chat'), language)
  const openMedia: (input: GroupMediaScope) => Promise<BridgeResult<GroupMediaHandle>> =
    createFormClient(
      open('group-media'),
      'ERR_GROUP_MEDIA_TRANSPORT',
      ({ session, conversationId }, ask) => ({
        scope: { session, conversationId },
        retryThumbnail: (key) => ask('retryThumbnail', { key }),
      }),
    )

  const groups: Omit<PackedGroupsClient, 'capability'> = {
    chat,
    create: createFormClient(
      open('group-create'),
      'ERR_GROUP_CREATE_TRANSPORT',
      ({ session }, ask) => ({ session, avatars: avatarsOf(ask) }),
    ),
    info: createFormClient(open('group-info'), 'ERR_GROUP_INFO_TRANSPORT', (scope, ask) => ({
      scope,
      avatars: avatarsOf(ask),
    })),
  }

  const management: GroupManagementClient = {
    mentions,
    join: createFormClient(open('group-join'), 'ERR_GROUP_JOIN_TRANSPORT', ({ source }) => ({
      source,
    })),
    members: createFormClient(
      open('group-members'),
      'ERR_GROUP_MEMBERS_TRANSPORT',
      (scope, ask) => ({
        scope,
        addCandidates: (input) => ask('addCandidates', { input }),
        muteCandidates: (input) => ask('muteCandidates', { input }),
      }),
    ),
    notes: createFormClient(open('group-notes'), 'ERR_GROUP_NOTES_TRANSPORT', (scope) => ({
      scope,
    })),
    async media(scope) {
      const thread = threadFor(scope)
      if (!thread) return { ok: false, error: { code: 'ERR_STALE_SESSION' } }
      return openMedia({ ...scope, threadHandle: thread.id })
    },
    invite: createFormClient(open('group-invite'), 'ERR_GROUP_INVITE_TRANSPORT', (scope, ask) => ({
      scope,
      targets: (input) => ask('targets', { input }),
    })),
  }
  return { groups, management }
}

export function exposeGroups({ open, given }: BridgeWorld) {
  const { groups, management } = createGroupsClients(open, language)
  const desktopGroups: PackedGroupsClient = { capability: given('messages'), ...groups }
  return { desktopGroups, desktopGroupManagement: management }
}
