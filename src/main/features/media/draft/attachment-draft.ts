import { FILE_MAX_BYTES } from '@quorl/app-core/domains/message'
import type { AttachmentDraft, ChatFileSelection } from '../../../../bridge/chat/index.ts'
import type { ErrorCode } from '../../../../bridge/index.ts'
import type { AttachmentMedia } from '../../../account/attachments/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { CreateThreadFeature } from '../../chat/index.ts'
import type { ChatFiles, SendLease } from '../files/chat-files.ts'
import { planAttachments } from './plan.ts'
import { createGroupSender, type LeasedFiles } from './send-group.ts'

type DraftFiles = Pick<ChatFiles, 'claimSelection' | 'release' | 'releaseSend' | 'retainForSend'> &
  LeasedFiles

const CLOSED: AttachmentDraft = { status: 'closed' }
const FULL: readonly unknown[] = ['ENOSPC', 'EDQUOT', 'ERR_MEDIA_STORAGE_FULL']

function failureOf(error: unknown): ErrorCode {
  const { code } = Object(error)
  if (FULL.includes(code)) return 'ERR_DISK_FULL'
  return /^ERR_[A-Z_]+$/.test(code) ? code : 'ERR_SEND_FAILED'
}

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
    const { send, whenSettled } = createGroupSender(thread, files)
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

    function staged() {
      if (draft.status === 'confirming' || draft.status === 'failed') return draft
      throw new DesktopSessionError('ERR_INVALID_STATE')
    }

    function confirm(selection: ChatFileSelection, caption: string): void {
      const plan = planAttachments(selection.items, caption)
      draft = { status: 'confirming', selection, caption, plan }
    }

    function stage(selectionId: string): void {
      if (isOver || draft.status !== 'closed') throw new DesktopSessionError('ERR_BUSY')
      const claimed = files.claimSelection(window.id, session, selectionId)
      const selection = sendable(claimed)
      if (selection.items.length > 0) {
        confirm(selection, '')
        return
      }
      void release(claimed)
      const code = claimed.items.length > 0 ? 'ERR_IMAGE_TOO_LARGE' : claimed.rejected[0]?.code
      throw new DesktopSessionError(code ?? 'ERR_EMPTY_SELECTION')
    }

    function close(): void {
      if (draft.status === 'closed') return
      void release(draft.selection)
      draft = CLOSED
    }

    async function submit(media: AttachmentMedia): Promise<void> {
      const { selection, plan, caption } = staged()
      draft = { status: 'submitting', selection, plan, caption }
      notify()
      sending = new AbortController()
      const { signal: cancelled } = sending
      const signal = AbortSignal.any([media.work.signal(), cancelled])
      const sent = new Set<string>()
      const waiting = new Set(selection.items.map(({ id }) => id))
      /** What has begun goes on when the chat is closed, and nothing else. */
      function assertOpen(): void {
        cancelled.throwIfAborted()
        if (isOver && sent.size === 0) throw new DesktopSessionError('ERR_STALE_SESSION')
      }
      let lease: SendLease | undefined
      try {
        const { selectionId } = selection
        lease = await files.retainForSend(window.id, session, selectionId, waiting)
        assertOpen()
        for (const group of plan) {
          const uri = await send(media, lease, group, assertOpen)
          for (const id of group.attachmentIds) sent.add(id)
          if (group !== plan.at(-1)) await whenSettled(uri, signal)
        }
        if (!cancelled.aborted) draft = CLOSED
        await release(selection)
      } catch (error) {
        if (cancelled.aborted) {
          await release(selection)
          return // by now the draft may be another one
        }
        const code = failureOf(error)
        console.warn('[desktop-attachments] submit_failed', { code, admitted: sent.size })
        if (isOver) await release(selection)
        else {
          const items = selection.items.filter(({ id }) => !sent.has(id))
          const words = sent.size === 0 ? caption : ''
          draft = {
            status: 'failed',
            selection: { ...selection, items },
            caption: words,
            plan: planAttachments(items, words),
            error: { code },
          }
        }
        throw new DesktopSessionError(code)
      } finally {
        if (lease) {
          await files.releaseSend(lease.leaseId).catch((error) => {
            const code = failureOf(error)
            console.warn('[desktop-attachments] lease_release_failed', { code })
          })
        }
        notify()
      }
    }

    return {
      view: () => ({ attachments: draft }),

      commands: {
        'stage-attachments': ({ selectionId }) => stage(selectionId),
        'set-caption': ({ text }) => confirm(staged().selection, text),

        'cancel-attachments'() {
          if (draft.status === 'submitting') {
            sending.abort()
            draft = CLOSED
          } else close()
        },

        'submit-attachments'() {
          thread.maySend()
          staged()
          const { attachmentMedia: media } = data
          return media.work.track(() => submit(media))
        },
      },

      close() {
        isOver = true
        if (draft.status !== 'submitting') close()
      },
    }
  }
