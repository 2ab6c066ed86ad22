import { type AccountsPorts, createAccountsFeature } from '../features/accounts/index.ts'
import { type ChatPorts, createChatFeature } from '../features/chat/index.ts'
import { type ContactsPorts, createContactsFeature } from '../features/contacts/index.ts'
import { createConversationsFeature } from '../features/conversations/index.ts'
import {
  createGroupChats,
  createGroupCreationFeature,
  createGroupInfoFeature,
  createGroupInvitesFeature,
  createGroupMembersFeature,
  type GroupCreationPorts,
  type GroupInfoPorts,
} from '../features/groups/index.ts'
import { createLoginFeature, type LoginPorts } from '../features/login/index.ts'
import { createMediaFeature, type MediaPorts } from '../features/media/index.ts'
import { createProfileFeature, type ProfilePorts } from '../features/profile/index.ts'
import type { WindowFeature } from '../ipc/index.ts'
import { createThreadParts } from './thread-parts.ts'

export type FeaturePorts = Omit<ChatPorts, 'parts'> &
  AccountsPorts &
  ContactsPorts &
  GroupCreationPorts &
  GroupInfoPorts &
  LoginPorts &
  MediaPorts &
  ProfilePorts & {
    /** The window shows the diagnostics page. */
    readonly isDiagnostics?: boolean
  }

/** What windows can drive, a line for each feature. */
export function createFeatures(ports: FeaturePorts): WindowFeature[] {
  const inChats = { ...ports, parts: createThreadParts(ports.files) }
  const groupChats = createGroupChats(inChats)
  const groupMembers = createGroupMembersFeature({ ...ports, ...groupChats })
  return [
    createLoginFeature(ports),
    createAccountsFeature(ports),
    createConversationsFeature(ports),
    createChatFeature(inChats),
    groupChats.feature,
    createMediaFeature(ports),
    createContactsFeature({ ...ports, groupPeople: groupMembers.people }),
    createGroupCreationFeature(ports),
    createGroupInfoFeature(ports),
    ...(ports.isDiagnostics
      ? []
      : [
          createProfileFeature(ports),
          createGroupInvitesFeature({ ...ports, ...groupChats }),
          groupMembers.feature,
        ]),
  ]
}

/** Start the page with the clients of these features; without its switch, a client is unavailable. */
export const featureSwitches = (isDiagnostics: boolean): string[] => [
  '--quorl-pair-login',
  '--quorl-conversations',
  '--quorl-messages',
  ...(isDiagnostics ? [] : ['--quorl-profiles']),
]
