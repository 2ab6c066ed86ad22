/*
 * Builds the clients for groups, with one transport channel for each, except that mentions share
 * the chat's. Apart from chat and mentions they are form clients, which differ in their error code
 * and in what they add to an opened form. Media and mentions work only on a chat that is open, so
 * the chat client is made first and its lookup is passed on to media. At the end everything is put
 * together for the page, along with the capability.
 */
import type { ChatScope } from '../chat/index.ts'
import { avatarsOf, createFormClient } from '../clients/form.ts'
import type { Transport } from '../clients/transport.ts'
import type { BridgeWorld } from '../clients/world.ts'
import type { BridgeResult } from '../contract/records.ts'
import {
  createGroupChatClient,
  type GroupChatClient,
  type PackedGroupThreadHandle,
} from './group-chat-client.ts'
import type { GroupMediaScope } from './group-media.ts'
import type { GroupManagementClient, GroupMediaHandle, GroupsClient } from './groups.ts'

/**
 * Differs from GroupsClient in chat alone, whose snapshots are still packed at this point.
 */
export interface PackedGroupsClient extends Omit<GroupsClient, 'chat'> {
  chat(scope: ChatScope): Promise<BridgeResult<PackedGroupThreadHandle>>
}

/**
 * Read at each call, so a language changed meanwhile counts for the next chat that is opened. An
 * empty list gives undefined, and then the single language is taken.
 */
const language = () => navigator.languages[0] ?? navigator.language

/**
 * What the callback returns is offered on the opened form: here the session and the avatar calls,
 * but not the kind that the scope also holds.
 */
const createGroupCreateClient = (transport: Transport): GroupsClient['create'] =>
  createFormClient(transport, 'ERR_GROUP_CREATE_TRANSPORT', ({ session }, ask) => ({
    session,
    avatars: avatarsOf(ask),
  }))

const createGroupInfoClient = (transport: Transport): GroupsClient['info'] =>
  createFormClient(transport, 'ERR_GROUP_INFO_TRANSPORT', (scope, ask) => ({
    scope,
    avatars: avatarsOf(ask),
  }))

/**
 * Only the source is handed back, and the session of the scope stays out.
 */
const createGroupJoinClient = (transport: Transport): GroupManagementClient['join'] =>
  createFormClient(transport, 'ERR_GROUP_JOIN_TRANSPORT', ({ source }) => ({ source }))

const createGroupMembersClient = (transport: Transport): GroupManagementClient['members'] =>
  createFormClient(transport, 'ERR_GROUP_MEMBERS_TRANSPORT', (scope, ask) => ({
    scope,
    // Both names have to match the operations that the members' request parser accepts, since they
    // are sent as they stand.
    addCandidates: (input) => ask('addCandidates', { input }),
    muteCandidates: (input) => ask('muteCandidates', { input }),
  }))

const createGroupNotesClient = (transport: Transport): GroupManagementClient['notes'] =>
  createFormClient(transport, 'ERR_GROUP_NOTES_TRANSPORT', (scope) => ({ scope }))

/** Only for a group whose chat the page has open. */
function createGroupMediaClient(
  transport: Transport,
  threadFor: GroupChatClient['threadFor'],
): GroupManagementClient['media'] {
  // The scope sent here includes a threadHandle, which callers of media don't supply. The function
  // returned below fills it in.
  const open = createFormClient<GroupMediaScope, GroupMediaHandle>(
    transport,
    'ERR_GROUP_MEDIA_TRANSPORT',
    ({ session, conversationId }, ask) => ({
      scope: { session, conversationId },
      retryThumbnail: (key) => ask('retryThumbnail', { key }),
    }),
  )
  return async (scope) => {
    // Looked up on every call, since the chat may have been closed or opened again in between. If
    // one group was opened as h1 and then as h2, this finds h2.
    const thread = threadFor(scope)
    if (!thread) return { ok: false, error: { code: 'ERR_STALE_SESSION' } }
    // The handle comes after the spread, so it wins over a field of the same name in the scope.
    return open({ ...scope, threadHandle: thread.id })
  }
}

const createGroupInviteClient = (transport: Transport): GroupManagementClient['invite'] =>
  createFormClient(transport, 'ERR_GROUP_INVITE_TRANSPORT', (scope, ask) => ({
    scope,
    targets: (input) => ask('targets', { input }),
  }))

export function createGroupsClients(open: BridgeWorld['open'], language: () => string) {
  // Both results below share this one client, so management finds the chats that were opened
  // through groups.
  const { chat, mentions, threadFor } = createGroupChatClient(open('group-chat'), language)
  const groups: Omit<PackedGroupsClient, 'capability'> = {
    chat,
    create: createGroupCreateClient(open('group-create')),
    info: createGroupInfoClient(open('group-info')),
  }
  const management: GroupManagementClient = {
    mentions,
    join: createGroupJoinClient(open('group-join')),
    members: createGroupMembersClient(open('group-members')),
    notes: createGroupNotesClient(open('group-notes')),
    media: createGroupMediaClient(open('group-media'), threadFor),
    invite: createGroupInviteClient(open('group-invite')),
  }
  return { groups, management }
}

export function exposeGroups({ open, given }: BridgeWorld) {
  const { groups, management } = createGroupsClients(open, language)
  // The capability is what the type of groups leaves out, so it has to be added here to make the
  // object complete.
  const desktopGroups: PackedGroupsClient = { capability: given('messages'), ...groups }
  return { desktopGroups, desktopGroupManagement: management }
}
