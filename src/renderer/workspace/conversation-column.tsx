/*
 * Draws the list column from the view store: rows made from the latest known conversations, the
 * search, and a status line below. User input goes back to the workspace's functions, whose store
 * updates draw the column again. While a list loads, rows already known stay in sight, and the
 * spinner appears only when there are none.
 */
import { EmptyHint, Spinner } from '@quorl/ui-shared/components'
import { type TextKey, text } from '@quorl/ui-shared/i18n'
import { useMemo } from 'react'
import type { ErrorCode } from '../../bridge/index.ts'
import {
  ConversationsPane,
  conversationListItems,
  conversationsText,
} from '../conversations/index.ts'
import { WORKSPACE_LOCALE } from '../product-ui/index.ts'
import { latest, useStore } from '../state/index.ts'
import { createKindsOf, type OpenWorkspace } from './open-workspace.ts'

/**
 * A code without an entry is told as '操作失败'.
 */
const FAILURES: Readonly<Partial<Record<ErrorCode, TextKey>>> = {
  ERR_CAPABILITY_UNAVAILABLE: '暂未开放',
  ERR_UNAUTHENTICATED: '登录',
  ERR_DISK_FULL: '存储空间不足，请清理后重试',
  ERR_STORAGE_CORRUPT: '文件已损坏',
}

/**
 * Made once when the module loads, and shared by the menus, the delete question and the empty
 * place.
 */
export const LABELS = conversationsText(WORKSPACE_LOCALE)

export function ConversationColumn({ workspace }: { workspace: OpenWorkspace }) {
  const view = useStore(workspace.view)
  const { conversations, selectedId } = view
  const entries = latest(conversations)
  // The view also changes for other reasons, such as each letter of a search; the rows are rebuilt
  // only for a new list or selection.
  const items = useMemo(
    () => conversationListItems(entries ?? [], WORKSPACE_LOCALE, selectedId),
    [entries, selectedId],
  )
  // There is room for one message, and a failed list goes before a full disk. With neither, the
  // value is falsy and no status is drawn.
  const failure =
    conversations.status === 'failed'
      ? (FAILURES[conversations.error.code] ?? '操作失败')
      : view.isDiskFull && FAILURES.ERR_DISK_FULL
  return (
    <>
      <ConversationsPane
        items={items}
        busy={conversations.status === 'loading'}
        connection={view.connection}
        selectedId={selectedId}
        labels={LABELS}
        onSelect={workspace.select}
        onOpenConversationMenu={workspace.openConversationMenu}
        onRowMount={workspace.refreshProfile}
        createDisabled={Object.keys(createKindsOf(workspace)).length === 0}
        createMenuOpen={view.createMenu !== undefined}
        onOpenCreateMenu={workspace.openCreateMenu}
        searchQuery={view.searchQuery}
        onSearchChange={workspace.search}
        onSearchSubmit={workspace.submitSearch}
        onSearchCancel={workspace.cancelSearch}
      />
      {failure && (
        <div role="status" className="workspace-status">
          <EmptyHint>{text(WORKSPACE_LOCALE, failure)}</EmptyHint>
        </div>
      )}
      {conversations.status === 'loading' && items.length === 0 && (
        <div role="status" className="workspace-status">
          <Spinner />
        </div>
      )}
    </>
  )
}
