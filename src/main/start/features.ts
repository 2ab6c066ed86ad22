import type { Channel } from '../../bridge/index.ts'
import { type ChatPorts, createChatFeature } from '../features/chat/index.ts'
import { type ContactsPorts, createContactsFeature } from '../features/contacts/index.ts'
import { createConversationsFeature } from '../features/conversations/index.ts'
import { createGroupCreationFeature, type GroupCreationPorts } from '../features/groups/index.ts'
import { createLoginFeature, type LoginPorts } from '../features/login/index.ts'
import { createMediaFeature, type MediaPorts } from '../features/media/index.ts'
import { createProfileFeature, type ProfilePorts } from '../features/profile/index.ts'
import type { WindowFeature } from '../ipc/index.ts'
import { createThreadParts } from './thread-parts.ts'

export type FeaturePorts = Omit<ChatPorts, 'parts'> &
  ContactsPorts &
  GroupCreationPorts &
  LoginPorts &
  MediaPorts &
  ProfilePorts

/** What windows can drive, a line for each feature. */
export const createFeatures = (ports: FeaturePorts): WindowFeature[] => [
  createLoginFeature(ports),
  createConversationsFeature(ports),
  createChatFeature({ ...ports, parts: createThreadParts(ports.files) }),
  createMediaFeature(ports),
  createContactsFeature(ports),
  createProfileFeature(ports),
  createGroupCreationFeature(ports),
]

/** Start the page with the clients of these features; without its switch, a client is unavailable. */
export const FEATURE_SWITCHES = ['--quorl-pair-login', '--quorl-conversations', '--quorl-messages']

/** The page has no clients for these as long as no feature serves them. */
export const ABSENT_CHANNELS: readonly Channel[] = ['external-login', 'accounts']
