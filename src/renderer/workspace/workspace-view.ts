import type { ReactNode } from 'react'
import type { ConversationListData } from '../../bridge/conversations/index.ts'
import type { DesktopSession, WindowSnapshot } from '../../bridge/index.ts'
import type { ChatPlace } from '../chat/index.ts'
import type { MenuAnchor, ToastRequest } from '../product-ui/index.ts'
import { latest } from '../state/index.ts'
import type { WorkspaceTab } from './sidebar.tsx'

/** Where the user is in the workspace, and what it shows. */
export interface WorkspaceView extends ConversationListData {
  readonly window?: WindowSnapshot
  readonly windowFailed: boolean
  /** Whose conversations they are. Nobody's while there is no list. */
  readonly session?: DesktopSession
  readonly selectedId?: string
  /** How often the user has opened a chat, be it the same one again. It may also come back by itself. */
  readonly openings: number
  /** Without a message yet, a chat may leave the list while it is open. */
  readonly unlisted?: ChatPlace['conversation']
  readonly tab: WorkspaceTab
  readonly searchQuery: string
  readonly settingsOpen: boolean
  /** Where the menu of what can be created is open. */
  readonly createMenu?: MenuAnchor
  /** Whose menu is open in the list, and where. */
  readonly conversationMenu?: { readonly id: string; readonly anchor: MenuAnchor }
  /** The conversation that is deleted if the user confirms it. */
  readonly deletingId?: string
  /** What covers everything but the title bar. */
  readonly cover?: ReactNode
  readonly toast?: ToastRequest & { readonly placement?: 'window' }
}

/** The conversation in the chat's place, if there is one. */
export function selectedChat({ conversations, selectedId, unlisted }: WorkspaceView) {
  return latest(conversations)?.find(({ id }) => id === selectedId) ?? unlisted
}

/** What nobody has read yet, but for the chats that the user has muted. */
export const unreadTotal = ({ conversations }: WorkspaceView): number =>
  (latest(conversations) ?? []).reduce((sum, { muted, unread }) => sum + (muted ? 0 : unread), 0)
