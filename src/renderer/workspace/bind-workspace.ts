/*
 * Joins two subscriptions, to the window and to the conversation list, behind a single function
 * that ends them. Changes pass straight to the receivers, while a failure to follow is first
 * reduced to an ErrorCode by codeOf and labelled with its scope.
 */
import type { ConversationListData, ConversationsClient } from '../../bridge/conversations/index.ts'
import type {
  DesktopGlobals,
  ErrorCode,
  SnapshotChange,
  WindowSnapshot,
} from '../../bridge/index.ts'
import { follow } from '../state/index.ts'

const PUBLIC_CODES: readonly ErrorCode[] = [
  'ERR_CAPABILITY_UNAVAILABLE',
  'ERR_UNAUTHENTICATED',
  'ERR_STALE_SESSION',
  'ERR_DESKTOP_STOPPED',
  'ERR_CONVERSATIONS_TRANSPORT',
  'ERR_WINDOW_TRANSPORT',
]

function codeOf(error: unknown): ErrorCode {
  // The whole message must match: an Error saying 'ERR_STALE_SESSION' keeps that code, while a
  // longer text or a thrown string becomes 'ERR_WORKSPACE_SUBSCRIBE'.
  const message = error instanceof Error ? error.message : ''
  return PUBLIC_CODES.find((code) => code === message) ?? 'ERR_WORKSPACE_SUBSCRIBE'
}

interface Receivers {
  window(snapshot: WindowSnapshot): void
  conversations(event: SnapshotChange<ConversationListData>): void
  /** One of the two can't be followed. */
  error(code: ErrorCode, scope: 'window' | 'conversations'): void
}

/** Follows the window and the list of conversations, until the function given back ends it. */
export function bindWorkspace(
  windowApi: DesktopGlobals['desktopWindow'],
  conversationsApi: ConversationsClient,
  receivers: Receivers,
): () => void {
  const leaveWindow = follow(windowApi, receivers.window, (error) =>
    receivers.error(codeOf(error), 'window'),
  )
  const { capability } = conversationsApi
  if (!capability.available) {
    // The list's receiver learns of this as a change of the list, and the window stays followed.
    receivers.conversations({ kind: 'error', error: { code: capability.code } })
    return leaveWindow
  }
  const leaveList = follow(conversationsApi, receivers.conversations, (error) =>
    receivers.error(codeOf(error), 'conversations'),
  )
  return () => {
    leaveWindow()
    leaveList()
  }
}
