import { type AttachmentDraft, CAPTION_MAX_LENGTH } from '../../../bridge/chat/index.ts'
import type { BridgeResult, ErrorCode } from '../../../bridge/index.ts'
import type { ChatFilesClient, FilePaste, FilePick } from '../../../bridge/media/index.ts'
import { attachmentErrorMessage, type OpenChat } from '../../chat/index.ts'
import { createStore } from '../../state/index.ts'

interface AttachmentsView {
  /** Files are being chosen. */
  readonly isPicking: boolean
  /** What the user has made of the caption of that draft. */
  readonly caption?: { readonly of: string; readonly text: string }
}

const firstGroup = (draft: AttachmentDraft): string | undefined =>
  draft.status === 'closed' ? undefined : draft.plan[0]?.id

export type Attachments = ReturnType<typeof createAttachments>

/** Brings the user's files into a chat, and sends them with a caption. */
export function createAttachments({ thread, place }: OpenChat, files: ChatFilesClient) {
  const { session, onNotice } = place
  const view = createStore<AttachmentsView>({ isPicking: false })
  let isClosed = false

  const draftOf = (): AttachmentDraft => thread.view.get().page?.attachments ?? { status: 'closed' }

  /** While something else goes on, no files can be added. */
  function isBlocked(): boolean {
    const { page, blocks, error, visible } = thread.view.get()
    return (
      isClosed ||
      view.get().isPicking ||
      !visible ||
      error !== undefined ||
      !blocks ||
      !page ||
      !thread.writing.get().canSend ||
      page.selection.active ||
      page.composer.mode !== 'text' ||
      page.attachments.status !== 'closed'
    )
  }

  /** Follows everything that it hangs on. */
  function subscribeBlocked(listener: () => void): () => void {
    const ends = [thread.view, thread.writing, view].map((store) => store.subscribe(listener))
    return () => {
      for (const end of ends) end()
    }
  }

  const release = (selectionId: string) => files.release({ session, selectionId })

  async function take({ selection }: Extract<FilePick, { kind: 'selection' }>): Promise<void> {
    const { selectionId, items, rejected } = selection
    if (isClosed || items.length === 0) {
      if (!isClosed && rejected[0]) onNotice(attachmentErrorMessage(rejected[0].code))
      await release(selectionId)
      return
    }
    view.update({ caption: undefined })
    const command = { action: 'stage-attachments', selectionId } as const
    if (!(await thread.execute(command))) await release(selectionId)
  }

  async function acquire(
    request: () => Promise<BridgeResult<FilePick | FilePaste>>,
    insertText?: (text: string) => void,
  ): Promise<void> {
    if (isBlocked()) return
    view.update({ isPicking: true })
    try {
      const answer = await request()
      if (!answer.ok) {
        if (!isClosed) onNotice(attachmentErrorMessage(answer.error.code))
      } else if (answer.value.kind === 'selection') await take(answer.value)
      else if (isClosed) return
      else if (answer.value.kind === 'text') insertText?.(answer.value.text)
      else if (answer.value.kind === 'unsupported') onNotice('暂不支持此附件。')
    } finally {
      view.update({ isPicking: false })
    }
  }

  const endDrops = files.onDrop((dropped) => {
    if (isBlocked()) return
    if (!dropped.ok) onNotice(attachmentErrorMessage(dropped.error.code))
    else void acquire(() => files.drop({ session, ticket: dropped.value.ticket }))
  })

  function captionOf(draft: AttachmentDraft): string {
    const { caption } = view.get()
    if (caption && caption.of === firstGroup(draft)) return caption.text
    return draft.status === 'closed' ? '' : draft.caption
  }

  /** The dialog tells what went wrong on the way, as long as it shows these files. */
  const tellRefusal = (selectionId: string) => (code: ErrorCode) => {
    const draft = draftOf()
    const isOnTheWay = draft.status === 'submitting' || draft.status === 'failed'
    const isShown = isOnTheWay && draft.selection.selectionId === selectionId
    const isTold = isShown && !isClosed && !view.get().isPicking // others may take its place
    // Nobody knows what became of them where the chat itself is over.
    if (!isTold && code !== 'ERR_STALE_SESSION') onNotice(attachmentErrorMessage(code))
    return true
  }

  return {
    view,
    blocked: { get: isBlocked, subscribe: subscribeBlocked },
    captionOf,

    pick(mode: 'media' | 'file'): Promise<void> {
      thread.requestFocus() // the button that has it is about to be disabled
      return acquire(() => files.pick({ session, mode }))
    },

    /** The system's clipboard may hold more than a page can see of it. */
    paste: (insertText: (text: string) => void) =>
      acquire(() => files.paste({ session }), insertText),

    setCaption(text: string): void {
      const of = firstGroup(draftOf())
      const kept = text.replaceAll('\0', '').slice(0, CAPTION_MAX_LENGTH)
      if (of !== undefined) view.update({ caption: { of, text: kept } })
    },

    async submit(): Promise<void> {
      const draft = draftOf()
      if (draft.status === 'closed') return
      const text = captionOf(draft)
      const refused = tellRefusal(draft.selection.selectionId)
      const isKnown = text === draft.caption
      // Both go out now: the chat may be closed before the first is answered.
      const isWanted = isKnown
        ? undefined
        : thread.execute({ action: 'set-caption', text }, { refused })
      await thread.execute({ action: 'submit-attachments' }, { isWanted, refused })
    },

    /** What is being sent goes on. */
    leave: () => void thread.execute({ action: 'close-attachments' }),
    cancel: () => void thread.execute({ action: 'cancel-attachments' }),
    restore: () => thread.requestFocus(),

    close(): void {
      isClosed = true
      endDrops()
    },
  }
}
