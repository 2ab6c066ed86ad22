import { type ChatPorts, createChatFeature } from '../features/chat/index.ts'
import { createConversationsFeature } from '../features/conversations/index.ts'
import { createLoginFeature, type LoginPorts } from '../features/login/index.ts'
import type { WindowFeature } from '../ipc/index.ts'
import { THREAD_PARTS } from './thread-parts.ts'

export type FeaturePorts = Omit<ChatPorts, 'parts'> & LoginPorts

/** What windows can drive, a line for each feature. */
export const createFeatures = (ports: FeaturePorts): WindowFeature[] => [
  createLoginFeature(ports),
  createConversationsFeature(ports),
  createChatFeature({ ...ports, parts: THREAD_PARTS }),
]
