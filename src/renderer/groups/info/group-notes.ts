/*
 * Keeps the renderer's side of a group's announcement and description. The flow carries states in
 * and commands out, while a second store, `reading`, remembers that the user has opened the
 * announcement and how its refresh went. `read` ties the two together by a request id, which
 * `markRead` later looks for in the receipt. When the flow ends it is opened again, at most once
 * until a state has arrived.
 */
import type { ChatScope } from '../../../bridge/chat/index.ts'
import type {
  GroupManagementClient,
  GroupNotesCommand,
  GroupNotesState,
} from '../../../bridge/groups/index.ts'
import { createStore, openFlow } from '../../state/index.ts'

type Announcement = GroupNotesState['announcement']

/** The announcement is open, and was asked for anew. */
export interface AnnouncementRequest {
  /**
   * Where the user opened the announcement from. Nothing in this module branches on it; it is kept
   * for whoever renders the request.
   */
  readonly origin: 'banner' | 'panel'
  readonly requestId: string
  readonly status: 'pending' | 'sent' | 'rejected'
  /** What was known of it before. */
  readonly previous: Announcement
}

interface GroupNotesOptions {
  open: GroupManagementClient['notes']
  scope: ChatScope
}

/** What the open announcement shows. */
export function announcementOf(known: Announcement, request: AnnouncementRequest): Announcement {
  // An old failure is hidden while a new attempt is pending, so that trying again shows loading.
  // Once the request is settled, the failure shows.
  if (known.status === 'failed') {
    return request.status === 'pending' ? { status: 'loading' } : known
  }
  // Compared by identity: if the refresh was rejected and the very same object is still there,
  // nothing new came and the user is told of a failure. If another one arrived meanwhile, that is
  // shown instead.
  const isRefused = request.status === 'rejected' && known === request.previous
  return isRefused ? { status: 'failed', error: { code: 'ERR_GROUP_NOTES_REFRESH' } } : known
}

export type GroupNotes = ReturnType<typeof createGroupNotes>

/** What is written about the group of an open chat: its announcement, and the user's own note. */
export function createGroupNotes({ open, scope }: GroupNotesOptions) {
  // Apart from the flow's view, because an open announcement is a matter of this window and no
  // part of the state received.
  const reading = createStore<{ readonly request?: AnnouncementRequest }>({})
  /** One chance for each time that it was there. */
  let hasReopened = false

  const flow = openFlow({
    open: () => open(scope),
    session: scope.session,
    // One key for every command, so they share a single flight, unlike the group's info, where the
    // key is the action.
    flight: () => 'command',
    // A state that arrives proves that opening worked, which earns the next loss its own attempt.
    receive() {
      hasReopened = false
    },
    refused(code, { action }: GroupNotesCommand) {
      console.warn('[desktop-group-notes] command_failed', { action, code })
    },
    ended(code) {
      if (code) console.warn('[desktop-group-notes] open_failed', { code })
      // The pending request belonged to the flow that ended. Left in place, it would keep `read`
      // from starting another.
      reading.update({ request: undefined })
      // An end without a code and these two codes are worth another try; with other codes the
      // texts stay closed.
      const isWorthIt = !code || ['ERR_STALE_SESSION', 'ERR_PRODUCT_SUBSCRIBE'].includes(code)
      if (!isWorthIt || hasReopened) return
      // Set before reopening, so that an attempt which ends at once finds it set and does not
      // loop.
      hasReopened = true
      void flow.reopen()
    },
  })

  const send = async (command: GroupNotesCommand, requestId?: string): Promise<boolean> =>
    (await flow.send(command, requestId)) !== undefined

  return {
    view: flow.view,
    reading,

    /** Opens the announcement, or tries again. */
    async read(origin: AnnouncementRequest['origin']): Promise<void> {
      const { data } = flow.view.get()
      // Without data there is no earlier announcement to compare with, and a pending request must
      // not be replaced by a second press.
      if (!data || reading.get().request?.status === 'pending') return
      const requestId = crypto.randomUUID()
      const request = { origin, requestId, status: 'pending', previous: data.announcement } as const
      // Stored before sending, so that loading shows at once.
      reading.update({ request })
      const isSent = await send({ action: 'refresh' }, requestId)
      // The announcement may have been closed, or the flow ended, during the wait. Writing the
      // outcome then would open it again.
      if (reading.get().request !== request) return
      reading.update({ request: { ...request, status: isSent ? 'sent' : 'rejected' } })
    },
    closeAnnouncement: () => reading.update({ request: undefined }),

    /** The user sees the announcement that was read last, so that its banner can go. */
    markRead(): void {
      const { banner, readReceipt } = flow.view.get().data ?? {}
      const { request } = reading.get()
      // A pending or rejected request does not count as read, even if an older text is on the
      // screen.
      if (!readReceipt || request?.status !== 'sent' || !banner?.visible) return
      const { refreshRequestId, bannerId } = readReceipt
      // Both ids must match: the receipt has to answer this very refresh, and concern the banner
      // that is visible now. A banner that came later stays.
      if (refreshRequestId !== request.requestId || bannerId !== banner.bannerId) return
      void send({ action: 'mark-read', refreshRequestId, bannerId })
    },
    dismissBanner(): void {
      const { banner } = flow.view.get().data ?? {}
      if (banner?.visible) void send({ action: 'dismiss-banner', bannerId: banner.bannerId })
    },

    edit: (target: 'announcement' | 'description') => void send({ action: 'begin-edit', target }),
    cancelEdit: () => void send({ action: 'cancel-edit' }),
    /** Tells whether the text was saved. */
    save: async (text: string): Promise<boolean> =>
      (await send({ action: 'set-draft', text })) && (await send({ action: 'save-edit' })),

    close: flow.close,
  }
}
