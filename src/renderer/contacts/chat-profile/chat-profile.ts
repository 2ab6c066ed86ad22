import type {
  ContactProfile,
  ContactProfileCommand,
  ContactProfileTarget,
  ContactsClients,
} from '../../../bridge/contacts/index.ts'
import type { ConversationEntry } from '../../../bridge/conversations/index.ts'
import type { DesktopSession, ErrorCode, LoadState } from '../../../bridge/index.ts'
import { createToasts } from '../../product-ui/index.ts'
import { createStore, latest } from '../../state/index.ts'
import type { MemberTarget } from '../../workspace/index.ts'
import {
  type ContactProfileControl,
  type ContactProfileEvents,
  type ContactProfileView,
  createContactProfile,
} from '../contact-profile.ts'
import { contactLabels, PROFILE_NOTICES } from '../contacts-text.ts'

/** What the user has opened. */
interface Opened {
  /** The panel beside the chat. */
  readonly info: boolean
  /** The small card, and what it hangs on. In a group it is about one of many. */
  readonly card?: { readonly trigger: Element; readonly member?: MemberTarget }
  /** What opened the page in the chat's place. */
  readonly page?: Element
  /** Whether the dialog for the remark was opened to change more than that. */
  readonly manageContact: boolean
  /** The page that told of a failure was closed. */
  readonly dismissedLoadFailure: boolean
}

export interface ChatProfileView extends ContactProfileView, Opened {
  readonly isDirect: boolean
  /** Another window's profile, or the end of the conversation, has ended this one. */
  readonly invalidated: boolean
  /** A blocked peer, until it is known that they no longer are. */
  readonly blocked?: ContactProfile
}

const NOTHING_OPEN: Opened = {
  info: false,
  card: undefined,
  page: undefined,
  manageContact: false,
  dismissedLoadFailure: false,
}

const NOBODY: ContactProfileView & Pick<ChatProfileView, 'invalidated' | 'blocked'> = {
  snapshot: {
    profile: { status: 'loading' },
    editor: { status: 'closed' },
    notice: null,
    opened: null,
  },
  received: false,
  draft: undefined,
  retryKey: undefined,
  commandFailure: undefined,
  invalidated: false,
  blocked: undefined,
}

const FAILURES = {
  adding: contactLabels.addFailed,
  'editing-remark': contactLabels.saveFailed,
  'confirming-remove': contactLabels.removeFailed,
  closed: contactLabels.commandFailed,
}

/** Nothing is known of the peer yet, although there is somebody to ask. */
function isMissing({ isDirect, received, snapshot: { profile } }: ChatProfileView): boolean {
  const isUnavailable =
    profile.status === 'failed' && profile.error.code === 'ERR_CAPABILITY_UNAVAILABLE'
  return isDirect && !received && !isUnavailable
}

const hasFailedToOpen = (view: ChatProfileView): boolean =>
  isMissing(view) && (view.invalidated || view.snapshot.profile.status === 'failed')

/** Whether nothing may be sent yet, or ever. */
const directInputPending = (view: ChatProfileView): boolean =>
  isMissing(view) || view.blocked !== undefined

/** Whether there is nobody to write to, be it until another try. */
const directInputRefused = (view: ChatProfileView): boolean =>
  hasFailedToOpen(view) || view.blocked !== undefined

/** What the page in the chat's place shows, if it is there. */
export function pageOf(view: ChatProfileView): LoadState<ContactProfile> | undefined {
  const { page, blocked, invalidated, dismissedLoadFailure, snapshot } = view
  const isShown = page || blocked || (hasFailedToOpen(view) && !dismissedLoadFailure)
  if (!isShown) return undefined
  const { profile } = snapshot
  if (invalidated) {
    return { status: 'failed', error: { code: 'ERR_STALE_SESSION' }, previous: blocked }
  }
  // Blocked people stay in sight while they load anew, and when that fails.
  return blocked && profile.status !== 'ready' ? { ...profile, previous: blocked } : profile
}

interface ChatProfileOptions {
  api: ContactsClients['profile']
  session: DesktopSession
  conversation: Pick<ConversationEntry, 'id' | 'kind'>
  /** Whether nothing may be sent now, and whether it is no use to write either. */
  onInputPending(pending: boolean, refused: boolean): void
  onNotice(message: string, placement?: 'window'): void
  onError(code: ErrorCode): void
  onOpened(conversationId: string, person?: ContactProfile): void
  onFocusComposer(): void
}

export type ChatProfile = ReturnType<typeof createChatProfile>

/**
 * Whom a chat is with. In a one-to-one chat the peer's profile is open for as long as the chat is
 * shown, in a group that of whoever was pressed.
 */
export function createChatProfile({
  api,
  session,
  conversation: { id: conversationId, kind },
  ...host
}: ChatProfileOptions) {
  const isDirect = kind === 'direct'
  const peer: ContactProfileTarget = { kind: 'conversation', conversationId }
  const view = createStore<ChatProfileView>({ ...NOBODY, ...NOTHING_OPEN, isDirect })
  /** What failed in a dialog is said there. */
  const toasts = createToasts()
  let isShown = false
  let target: ContactProfileTarget | undefined
  let control: ContactProfileControl | undefined
  let wasPending = false
  let wasRefused = false

  function change(changes: Partial<ChatProfileView>): void {
    view.update(changes)
    followTarget()
    const isPending = directInputPending(view.get())
    const isRefused = directInputRefused(view.get())
    if (isPending === wasPending && isRefused === wasRefused) return
    wasPending = isPending
    wasRefused = isRefused
    host.onInputPending(isPending, isRefused)
  }

  /** Closing a card in a group also closes the profile. */
  function followTarget(): void {
    const next = isDirect ? peer : view.get().card?.member
    const wanted = isShown ? next : undefined
    if (wanted === target) return
    target = wanted
    control?.close()
    control = undefined
    toasts.clear()
    view.update(NOBODY)
    if (!wanted) return
    const opened = createContactProfile({ api, session, target: wanted, events })
    control = opened
    opened.view.subscribe(() => {
      if (opened === control) receive(opened.view.get())
    })
  }

  function receive(news: ContactProfileView): void {
    const { profile } = news.snapshot
    if (profile.status !== 'ready' || !isDirect) {
      change(news)
      return
    }
    const { value } = profile
    change({ ...news, blocked: value.relation === 'blocked' ? value : undefined })
  }

  const events: ContactProfileEvents = {
    onInvalidated: () => change({ ...NOTHING_OPEN, invalidated: true }),

    onLoadFailure(code) {
      const { card, info } = view.get()
      if (!card && !info) return // the page tells, where there is one
      if (code !== 'ERR_CONTACT_SELF') host.onError(code)
      change(NOTHING_OPEN)
    },

    onError(code, action) {
      if (!['submit-editor', 'confirm-remove', 'set-remark'].includes(action)) {
        host.onError(code)
        return
      }
      console.warn('[workspace-chat-profile] editor_failed', { action, code })
      toasts.show(FAILURES[view.get().snapshot.editor.status])
    },

    onNotice(kind) {
      const isAdded = kind === 'added'
      host.onNotice(PROFILE_NOTICES[kind], isAdded ? 'window' : undefined)
      if (!isAdded) return
      change(NOTHING_OPEN)
      host.onFocusComposer()
    },

    onOpened(openedId) {
      const person = latest(view.get().snapshot.profile)
      change(NOTHING_OPEN)
      host.onOpened(openedId, person)
    },
  }

  /** Whoever wants to see a profile that failed gives it another try. */
  function retry(): void {
    const { invalidated, snapshot } = view.get()
    if (invalidated || snapshot.profile.status === 'failed') execute({ action: 'refresh' })
  }

  function execute(command: ContactProfileCommand): void {
    if (command.action === 'refresh') change({ invalidated: false })
    void control?.execute(command)
  }

  /** Of a blocked peer there is nothing to see but the page. */
  const isReachable = () => isDirect && !view.get().blocked

  return {
    view,
    toasts,

    /** While something else is shown, the window may need its one profile for that. */
    setShown(next: boolean): void {
      if (next === isShown) return
      isShown = next
      change(NOTHING_OPEN)
    },

    toggleDirectInfo(): void {
      if (!isReachable()) return
      const { info } = view.get()
      if (!info) retry()
      change({ ...NOTHING_OPEN, info: !info })
    },

    openPeerAvatar(trigger: Element): void {
      if (!isReachable()) return
      retry()
      change({ card: { trigger }, page: undefined })
    },

    openMember(member: MemberTarget, trigger: Element): void {
      if (kind === 'group') change({ ...NOTHING_OPEN, card: { trigger, member } })
    },

    openProfilePage(trigger: Element): void {
      if (!isDirect) return
      retry()
      change({ ...NOTHING_OPEN, page: trigger })
    },

    closeProfilePage(): void {
      const { page } = view.get()
      change({ ...NOTHING_OPEN, dismissedLoadFailure: hasFailedToOpen(view.get()) })
      // Until then the chat can't take it.
      requestAnimationFrame(() => {
        if (page instanceof HTMLElement) page.focus({ preventScroll: true })
      })
    },

    closeCard: () => change({ card: undefined }),
    closeInfo: () => change(NOTHING_OPEN),

    execute(command: ContactProfileCommand, manageContact = false): void {
      if (command.action === 'begin-edit-remark') change({ manageContact })
      execute(command)
    },

    close(): void {
      isShown = false
      target = undefined
      control?.close()
      control = undefined
    },
  }
}
