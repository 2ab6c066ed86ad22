/*
 * Connects the invitation dialogs with the main process. Snapshots arrive through the flow and are
 * compared with the one before, so that an outcome is told once as a toast; commands go back
 * through `send`. The only state kept here is `chosen`, an expiry choice that is still on its way.
 * When the flow ends, for whatever reason, the owner is told to close.
 */
import type { ChatScope, TargetQuery } from '../../../bridge/chat/index.ts'
import type {
  GroupInviteCommand,
  GroupInviteSnapshot,
  GroupManagementClient,
  InviteExpiryChoice,
} from '../../../bridge/groups/index.ts'
import type { ErrorCode } from '../../../bridge/index.ts'
import { createToasts } from '../../product-ui/index.ts'
import { isSessionOver, openFlow } from '../../state/index.ts'
import type { GroupInviteText } from './group-invite-text.ts'
import { sameChoice } from './invite-expiry.ts'

interface GroupInviteOptions {
  open: GroupManagementClient['invite']
  scope: ChatScope
  labels: Pick<GroupInviteText, 'qrSaved' | 'saveFailed'>
  onClose: () => void
  onError: (code: ErrorCode) => void
}

export type GroupInvite = ReturnType<typeof createGroupInvite>

/** What the dialogs know and do in which others are invited. All of it is the main process's. */
export function createGroupInvite({ open, scope, labels, onClose, onError }: GroupInviteOptions) {
  const toasts = createToasts()

  /** Later states repeat what came of it. */
  function tell(data: GroupInviteSnapshot, before?: GroupInviteSnapshot): void {
    const { expiryEditor, saveQr } = data
    // Compares statuses, not objects. Without an earlier snapshot each status counts as new, so a
    // failure already present in the first one is told.
    const isNew = (part: 'expiryEditor' | 'saveQr') => before?.[part].status !== data[part].status
    if (saveQr.status === 'saved' && isNew('saveQr')) toasts.show(labels.qrSaved)
    const isFailed =
      (saveQr.status === 'failed' && isNew('saveQr')) ||
      (expiryEditor.status === 'failed' && isNew('expiryEditor'))
    if (isFailed) toasts.show(labels.saveFailed)
  }

  const flow = openFlow({
    open: () => open(scope),
    session: scope.session,
    // Drafts get no key, so a second choice is not held back by the first. Each other action has a
    // flight of its own.
    flight: ({ action }: GroupInviteCommand) =>
      action === 'set-expiry-draft' ? undefined : action,
    receive: tell,
    refused: onError,
    ended(code) {
      // A session that is over is no error to show; the dialogs just close.
      if (code && !isSessionOver(code)) {
        // The main process looks for this very line.
        console.warn(`[desktop-group-invite] open_failed ${code}`)
        onError(code)
      }
      onClose()
    },
  })
  /** What the draft is about to be. */
  let chosen: InviteExpiryChoice | undefined
  const send = (command: GroupInviteCommand) => void flow.send(command)
  // The editor, if its draft may be changed. A failed save leaves it open, so the user can choose
  // again or retry; a running one does not.
  const openEditor = () => {
    const editor = flow.view.get().data?.expiryEditor
    return editor && editor.status !== 'closed' && editor.status !== 'saving' ? editor : undefined
  }

  return {
    view: flow.view,
    toasts,
    send,

    /** By the clock that decides when links end. */
    now: () => Date.now() + (flow.view.get().data?.serverClockOffsetMs ?? 0),

    async targets(query: TargetQuery) {
      // Without an open handle there is no result. It is turned into an ordinary error, so that
      // the caller has one shape to handle.
      const found = await flow.ask((handle) => handle.targets(query))
      return found ?? ({ ok: false, error: { code: 'ERR_STALE_SESSION' } } as const)
    },

    async choose(expiry: InviteExpiryChoice): Promise<void> {
      const editor = openEditor()
      // Compared with the choice on its way first, since the draft received may lag behind it.
      // Choosing the same again sends nothing.
      if (!editor || sameChoice(chosen ?? editor.draft, expiry)) return
      chosen = expiry
      await flow.send({ action: 'set-expiry-draft', expiry })
      // Cleared only by the last choice. If A is on its way and B is chosen, the end of A finds B
      // here and leaves it.
      if (chosen === expiry) chosen = undefined
    },
    /** The days that are left already are no change. */
    saveExpiry(): void {
      const editor = openEditor()
      if (!editor) return
      // Uses the choice on its way too, so saving right after choosing does not judge by the old
      // draft. An unchanged expiry closes the editor by cancelling, with no save.
      const isSame = sameChoice(editor.current, chosen ?? editor.draft)
      send({ action: isSame ? 'cancel-expiry' : 'save-expiry' })
    },

    close: flow.close,
  }
}
