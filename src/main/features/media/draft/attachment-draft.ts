/*
 * Holds the files that a user is about to send in one chat as a single draft, which goes from
 * closed to confirming, to submitting, and then to closed or failed. Staging claims a selection
 * and plans its messages, and submitting hands both to the sender. The draft object is replaced
 * and not changed in place, so a running submission can tell by identity whether the dialog is
 * still its own. A claimed selection has to be released once, by whoever lets go of it last.
 */
import { FILE_MAX_BYTES } from '@quorl/app-core/domains/message'
import type { AttachmentDraft, ChatFileSelection } from '../../../../bridge/chat/index.ts'
import type { AttachmentMedia } from '../../../account/attachments/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { CreateThreadFeature } from '../../chat/index.ts'
import type { ChatFiles } from '../files/chat-files.ts'
import { planAttachments } from './plan.ts'
import { createFileSender, type SentFiles } from './send-files.ts'

type DraftFiles = Pick<ChatFiles, 'claimSelection' | 'release'> & SentFiles

const CLOSED: AttachmentDraft = { status: 'closed' }

/**
 * Measures just what is sent as an image: a video or plain file passes at any size, and an image
 * of exactly the limit passes too.
 */
const isTooLarge = ({ sendAs, bytes }: ChatFileSelection['items'][number]): boolean =>
  sendAs === 'image' && bytes > FILE_MAX_BYTES

/** Only what can be sent. The rest is named among what was refused. */
function sendable(selection: ChatFileSelection): ChatFileSelection {
  const { items, rejected } = selection
  const tooLarge = items.filter(isTooLarge)
  return {
    ...selection,
    items: items.filter((item) => !isTooLarge(item)),
    rejected: [
      ...rejected,
      ...tooLarge.map(({ name }) => ({ name, code: 'ERR_FILE_TOO_LARGE' as const })),
    ],
  }
}

/** The files that the user is about to send: they choose, caption, and send or leave it. */
export const createChatAttachments =
  (files: DraftFiles): CreateThreadFeature =>
  (thread) => {
    const { data, scope, window, notify } = thread
    const { session } = scope
    const sendAll = createFileSender(thread, files)
    let draft: AttachmentDraft = CLOSED
    let isOver = false
    /** Aborted when the user wants to send no more of the files. */
    let sending = new AbortController()

    async function release({ selectionId }: ChatFileSelection): Promise<void> {
      try {
        await files.release(window.id, session, selectionId)
      } catch {
        const code = 'ERR_FILE_GRANT'
        console.warn('[desktop-attachments] selection_release_failed', { code })
      }
    }

    // Closed and submitting drafts are refused here, so a caption cannot change under a running
    // submission.
    function staged() {
      if (draft.status === 'confirming' || draft.status === 'failed') return draft
      throw new DesktopSessionError('ERR_INVALID_STATE')
    }

    function confirm(selection: ChatFileSelection, caption: string): void {
      const plan = planAttachments(selection.items, caption)
      draft = { status: 'confirming', selection, caption, plan }
    }

    function stage(selectionId: string): void {
      // While these were being chosen, others may have come back.
      if (draft.status === 'failed') close()
      // Thrown before the claim, so the new selection stays unclaimed while another draft is open.
      if (isOver || draft.status !== 'closed') throw new DesktopSessionError('ERR_BUSY')
      const claimed = files.claimSelection(window.id, session, selectionId)
      const selection = sendable(claimed)
      if (selection.items.length > 0) {
        confirm(selection, '')
        return
      }
      // Not awaited, which is fine because `release` catches its own errors.
      void release(claimed)
      // Items that were claimed but are not sendable were all images over the limit. With no items
      // at all, the first refusal gives the reason.
      const code = claimed.items.length > 0 ? 'ERR_IMAGE_TOO_LARGE' : claimed.rejected[0]?.code
      throw new DesktopSessionError(code ?? 'ERR_EMPTY_SELECTION')
    }

    /** What is being sent goes on. */
    function close(): void {
      if (draft.status === 'confirming' || draft.status === 'failed') void release(draft.selection)
      draft = CLOSED
    }

    /** Whether the dialog shows these files, or nothing. */
    const isFreeFor = (submitted: AttachmentDraft): boolean =>
      !isOver && (draft === submitted || draft.status === 'closed')

    async function submit(media: AttachmentMedia): Promise<void> {
      const { selection, plan, caption } = staged()
      const submitted: AttachmentDraft = { status: 'submitting', selection, plan, caption }
      // Set before the first await, so that a second submission fails in `staged`.
      draft = submitted
      notify()
      // A new controller each time, since an aborted one cannot be used again.
      sending = new AbortController()
      const { signal: cancelled } = sending
      const failed = await sendAll(media, selection, plan, cancelled)
      // A cancelled submission does not count as failed: it goes on to the release below and ends
      // quietly.
      if (failed && !cancelled.aborted) {
        const { unsent: items, code } = failed
        const admitted = selection.items.length - items.length
        console.warn('[desktop-attachments] submit_failed', { code, admitted })
        if (isFreeFor(submitted)) {
          // The caption goes with the first message that gets in. With five files and two unsent,
          // three were admitted, so the words are already in the chat and are not offered again.
          const words = admitted === 0 ? caption : ''
          draft = {
            status: 'failed',
            selection: { ...selection, items },
            caption: words,
            plan: planAttachments(items, words),
            error: { code },
          }
        } else await release(selection)
        notify()
        throw new DesktopSessionError(code)
      }
      // After a close, or when other files were staged meanwhile, the draft belongs to someone
      // else and stays as it is.
      if (draft === submitted) draft = CLOSED
      await release(selection)
      notify()
    }

    return {
      view: () => ({ attachments: draft }),

      commands: {
        'stage-attachments': ({ selectionId }) => stage(selectionId),
        'set-caption': ({ text }) => confirm(staged().selection, text),
        'close-attachments': close,

        'cancel-attachments'() {
          // Abort comes first, while the status still says submitting. `close` then releases
          // nothing, because `submit` does so itself when the sender returns.
          if (draft.status === 'submitting') sending.abort()
          close()
        },

        'submit-attachments'() {
          thread.maySend()
          staged()
          const { attachmentMedia: media } = data
          return media.work.track(() => submit(media))
        },
      },

      close() {
        // Set first, so that a submission which fails later releases its files and does not bring
        // back a draft.
        isOver = true
        close()
      },
    }
  }
