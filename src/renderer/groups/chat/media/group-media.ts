import type { AssetDownload, ChatScope } from '../../../../bridge/chat/index.ts'
import type {
  GroupManagementClient,
  GroupMediaCommand,
  GroupMediaItem,
  GroupMediaSnapshot,
} from '../../../../bridge/groups/index.ts'
import type { BridgeResult, ErrorCode } from '../../../../bridge/index.ts'
import { createToasts, type MenuAnchor } from '../../../product-ui/index.ts'
import { createStore, openFlow } from '../../../state/index.ts'

/** What the dialog's entries lead to. */
export interface GroupMediaActions {
  readonly downloads: Readonly<Record<string, AssetDownload>>
  /** Gets all pictures and films of the dialog, in their order. */
  onPreview(items: readonly GroupMediaItem[], item: GroupMediaItem): void
  onOpenFile(assetId: string): void
  onOpenLink(url: string): void
}

/** Opens the menu of an entry, by which the chat is led to its message. */
export type OpenEntryMenu = (key: string, anchor: MenuAnchor) => void

export type MediaTab = GroupMediaSnapshot['tab']

interface GroupMediaView {
  readonly tab: MediaTab
  /** Of tabs of which the last request says more than their list. */
  readonly progress: { readonly [Tab in MediaTab]?: 'loading' | 'failed' }
}

interface GroupMediaPorts {
  readonly api: Pick<GroupManagementClient, 'media'>
  readonly scope: ChatScope
  /** Says that a message is no longer there. */
  readonly missing: string
  /** Leads the chat to the message. Tells whether it is there. */
  focusMessage(messageId: string, onMissing: () => void): Promise<boolean>
  onLocated(): void
  onClose(): void
  onError(code: ErrorCode): void
}

export type GroupMedia = ReturnType<typeof createGroupMedia>

/** What was shared in the open group. Each tab is read when it is first looked at. */
export function createGroupMedia(ports: GroupMediaPorts) {
  const { api, scope, missing, focusMessage, onLocated, onClose, onError } = ports
  const view = createStore<GroupMediaView>({ tab: 'media', progress: {} })
  const toasts = createToasts()
  const loaded = new Set<MediaTab>()
  /** The request for a message that the user wants to be led to, until it is over. */
  let locating: string | undefined
  let focusing: string | undefined

  const setProgress = (tab: MediaTab, progress?: 'loading' | 'failed') =>
    view.update({ progress: { ...view.get().progress, [tab]: progress } })

  function tellMissing(requestId: string): void {
    if (locating !== requestId) return
    locating = undefined
    loaded.delete(view.get().tab) // the list is out of date
    toasts.show(missing, requestId)
  }

  async function lead(requestId: string, messageId: string): Promise<void> {
    if (focusing === requestId) return
    focusing = requestId
    const isThere = await focusMessage(messageId, () => tellMissing(requestId))
    if (isThere && locating === requestId) onLocated()
  }

  const flow = openFlow({
    open: () => api.media(scope),
    session: scope.session,
    receive({ locate }: GroupMediaSnapshot) {
      if (locate.status === 'idle' || locate.requestId !== locating) return
      if (locate.status === 'missing') tellMissing(locate.requestId)
      else void lead(locate.requestId, locate.messageId)
    },
    refused(code: ErrorCode, command: GroupMediaCommand, requestId: string) {
      if (command.action !== 'locate') {
        console.warn('[desktop-group-media] command_failed', { tab: view.get().tab, code })
        return
      }
      if (requestId !== locating) return
      console.warn('[desktop-group-media] locate_failed', { code })
      locating = undefined
      onError(code)
    },
    ended(code) {
      if (code) console.warn('[desktop-group-media] open_failed', { code })
      else onClose()
    },
  })

  /** The tab's commands go out one by one, however fast the user switches. */
  async function activate(tab: MediaTab, isRetry = false): Promise<void> {
    locating = undefined
    const isNew = isRetry || !loaded.has(tab)
    loaded.add(tab)
    if (isNew) setProgress(tab, 'loading')
    const isDone = await flow.inTurn(async () => {
      const isSet = await flow.send({ action: 'set-tab', tab })
      return Boolean(isSet && (!isNew || (await flow.send({ action: 'refresh' }))))
    })
    if (isNew && isDone !== undefined) setProgress(tab, isDone ? undefined : 'failed')
  }

  async function begin(): Promise<void> {
    await flow.reopen()
    if (flow.isOpen()) await activate(view.get().tab)
  }
  void begin()

  return {
    view,
    data: flow.view,
    toasts,

    select(tab: MediaTab): void {
      if (tab === view.get().tab) return
      view.update({ tab })
      void activate(tab)
    },

    async retry(): Promise<void> {
      if (flow.isOpen()) return activate(view.get().tab, true)
      loaded.clear()
      view.update({ progress: {} })
      return begin()
    },

    async locate(key: string): Promise<void> {
      locating = crypto.randomUUID()
      await flow.send({ action: 'locate', key }, locating)
    },

    /** Tells whether the picture has another address now. */
    async retryThumbnail(key: string): Promise<boolean> {
      const answer: BridgeResult | undefined = await flow.ask((open) => open.retryThumbnail(key))
      if (answer && !answer.ok) {
        console.warn('[group-media] thumbnail_retry_failed', { code: answer.error.code })
      }
      return answer?.ok ?? false
    },

    close: flow.close,
  }
}
