import { text } from '@quorl/ui-shared/i18n'
import type { ReactNode } from 'react'
import type { ConversationEntry, ConversationListData } from '../../bridge/conversations/index.ts'
import {
  type DesktopGlobals,
  type ErrorCode,
  type FlowSnapshot,
  sameSession,
} from '../../bridge/index.ts'
import type { ChatPlace } from '../chat/index.ts'
import {
  type MenuAnchor,
  type ToastRequest,
  WORKSPACE_LOCALE,
  workspaceWindowActions,
} from '../product-ui/index.ts'
import { createStore, latest } from '../state/index.ts'
import { bindWorkspace } from './bind-workspace.ts'
import { createConversationActions } from './conversation-actions.ts'
import type { WorkspaceTab } from './sidebar.tsx'
import type { WorkspaceView } from './workspace-view.ts'

const NO_LIST = {
  session: undefined,
  connection: 'unknown',
  accountAvatarUrl: undefined,
  isDiskFull: undefined,
  selectedId: undefined,
  unlisted: undefined,
  createMenu: undefined,
  conversationMenu: undefined,
  deletingId: undefined,
  searchQuery: '',
} as const

type KnownChat = Pick<ConversationEntry, 'name' | 'avatarUrl'> & Partial<ChatPlace['conversation']>

/** Groups are listed only with a message, but those of privacy groups have no preview. */
const isBare = ({ kind, preview }: ConversationEntry): boolean => kind === 'direct' && !preview

export type Workspace = ReturnType<typeof createWorkspace>

/** Where the user is in the workspace. Everything else is the main process's. */
export function createWorkspace({
  desktopWindow,
  desktopConversations,
}: Pick<DesktopGlobals, 'desktopWindow' | 'desktopConversations'>) {
  const view = createStore<WorkspaceView>({
    ...NO_LIST,
    conversations: { status: 'loading' },
    openings: 0,
    windowFailed: false,
    tab: 'conversations',
    settingsOpen: false,
  })

  function onNotice(message: string, placement?: 'window'): void {
    const id = Number(view.get().toast?.id ?? 0) + 1
    view.update({ toast: { id, message, placement } })
  }

  function onError(code: ErrorCode): void {
    console.warn('[desktop-workspace] operation_failed', { code })
    onNotice(text(WORKSPACE_LOCALE, '操作失败'))
  }

  const onUnavailable = () => onNotice(text(WORKSPACE_LOCALE, '暂未开放'))

  function loseList(code: ErrorCode): void {
    view.update({ ...NO_LIST, conversations: { status: 'failed', error: { code } } })
  }

  function showList({ session, data }: FlowSnapshot<ConversationListData>): void {
    const before = view.get()
    const isSame = before.session !== undefined && sameSession(before.session, session)
    const previous = isSame ? latest(before.conversations) : undefined
    const { connection, accountAvatarUrl, isDiskFull, conversations } = data
    const isListed =
      conversations.status === 'ready' &&
      conversations.value.some((row) => row.id === before.unlisted?.id && !isBare(row))
    view.update({
      // The same record, so that nothing is taken for another session's.
      session: isSame ? before.session : session,
      connection,
      accountAvatarUrl,
      isDiskFull,
      // What was there stays in sight while it loads anew, and when that fails.
      conversations:
        conversations.status === 'ready' || !previous
          ? conversations
          : { ...conversations, previous },
      unlisted: isListed ? undefined : before.unlisted,
    })
  }

  const leave = bindWorkspace(desktopWindow, desktopConversations, {
    window: (window) => view.update({ window, windowFailed: false }),
    conversations(event) {
      if (event.kind === 'snapshot') showList(event.snapshot)
      else if (event.kind === 'error') loseList(event.error.code)
      else view.update({ ...NO_LIST, conversations: { status: 'loading' } })
    },
    error(code, scope) {
      console.warn('[desktop-workspace] subscribe_failed', { code, scope })
      if (scope === 'window') view.update({ windowFailed: true })
      else loseList(code)
    },
  })

  return {
    view,
    window: workspaceWindowActions(desktopWindow, onError),
    ...createConversationActions(view, desktopConversations, onError),
    onError,
    onNotice,
    onUnavailable,

    showTab: (tab: WorkspaceTab) =>
      view.update({ tab, createMenu: undefined, conversationMenu: undefined }),

    /** Where the list may not have the chat, it must be given whose it is: a person's, or a group's. */
    select(id: string, known?: KnownChat): void {
      const { conversations, openings } = view.get()
      const row = latest(conversations)?.find((entry) => entry.id === id)
      const unlisted = row ?? (known && { kind: 'direct', ...known, id })
      view.update({
        selectedId: id,
        openings: openings + 1,
        unlisted: row && !isBare(row) ? undefined : unlisted,
      })
    },

    refreshProfile(conversationId: string): void {
      const { session } = view.get()
      if (!session) return
      void desktopConversations.perform({ action: 'refresh-profile', conversationId, session })
    },

    search: (searchQuery: string) => view.update({ searchQuery }),
    submitSearch(query: string): void {
      if (query.trim()) onUnavailable()
    },
    cancelSearch: () => view.update({ searchQuery: '' }),

    openSettings: () => view.update({ settingsOpen: true }),
    closeSettings: () => view.update({ settingsOpen: false }),

    openCreateMenu: (createMenu: MenuAnchor) => view.update({ createMenu }),
    closeCreateMenu: () => view.update({ createMenu: undefined }),

    /** Nothing but the title bar can be reached until this is called without content. */
    cover: (cover?: ReactNode) => view.update({ cover }),

    dismissToast(id: ToastRequest['id']): void {
      if (view.get().toast?.id === id) view.update({ toast: undefined })
    },

    close: leave,
  }
}
