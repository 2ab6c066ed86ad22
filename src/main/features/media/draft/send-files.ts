import type {
  AttachmentPlanGroup,
  ChatFileAsset,
  ChatFileSelection,
} from '../../../../bridge/chat/index.ts'
import type { ErrorCode } from '../../../../bridge/index.ts'
import type { AttachmentMedia } from '../../../account/attachments/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { CreateThreadFeature } from '../../chat/index.ts'
import type { ChatFiles, SendLease } from '../files/chat-files.ts'

type Thread = Pick<
  Parameters<CreateThreadFeature>[0],
  'assertCurrent' | 'core' | 'maySend' | 'scope' | 'window'
>

export type SentFiles = Pick<ChatFiles, 'releaseSend' | 'retainForSend' | 'sendSource'>

/** A file that the account has taken over for sending. */
interface Taken {
  readonly item: SendLease['items'][number]
  readonly uri: string
}

/** What did not get into the chat, and why. */
interface Unsent {
  readonly unsent: readonly ChatFileAsset[]
  readonly code: ErrorCode
}

const FULL: readonly unknown[] = ['ENOSPC', 'EDQUOT', 'ERR_MEDIA_STORAGE_FULL']

function failureOf(error: unknown): ErrorCode {
  const { code } = Object(error)
  if (FULL.includes(code)) return 'ERR_DISK_FULL'
  if (/^ERR_[A-Z_]+$/.test(code)) return code
  // The system says so of a file that is gone, or may not be read.
  return /^E[A-Z]+$/.test(code) ? 'ERR_FILE_UNAVAILABLE' : 'ERR_SEND_FAILED'
}

/** Brings files into a chat, message by message. From there they leave in the background. */
export function createFileSender(thread: Thread, files: SentFiles) {
  const { core, maySend, assertCurrent, scope, window } = thread
  const { messages } = core
  const { conversationId, session } = scope

  async function take(media: AttachmentMedia, selectionId: string, id: string): Promise<Taken> {
    const ids = new Set([id])
    const { leaseId, items } = await files.retainForSend(window.id, session, selectionId, ids)
    const [item] = items
    try {
      return { item, uri: await media.stage(item, files.sendSource(leaseId, item.token)) }
    } finally {
      await files.releaseSend(leaseId).catch((error) => {
        const code = failureOf(error)
        console.warn('[desktop-attachments] lease_release_failed', { code })
      })
    }
  }

  async function send(
    kind: AttachmentPlanGroup['kind'],
    taken: readonly Taken[],
    caption?: string,
  ): Promise<void> {
    assertCurrent()
    if (!messages.getConversation(conversationId)) {
      throw new DesktopSessionError('ERR_MESSAGE_NOT_FOUND')
    }
    maySend()
    const picks = taken.map(({ item, uri }) => {
      const { mime, width: w, height: h, durationMs, bytes: size } = item
      return { uri, mime, w, h, durationMs, size }
    })
    const [{ uri, mime, w, h, size }] = picks
    const { name } = taken[0].item
    const started = await (kind === 'file'
      ? messages.sendMediaMessage(conversationId, uri, mime, w, h, { kind, name, caption, size })
      : messages.sendAlbumMessage(conversationId, picks, caption))
    if (started.ok) return
    const isTooLarge = started.reason === 'too-large'
    throw new DesktopSessionError(isTooLarge ? 'ERR_FILE_TOO_LARGE' : 'ERR_FILE_UNAVAILABLE')
  }

  /** A file that cannot be sent holds up none of the others. */
  return async function sendAll(
    media: AttachmentMedia,
    { selectionId, items }: ChatFileSelection,
    plan: readonly AttachmentPlanGroup[],
    cancelled: AbortSignal,
  ): Promise<Unsent | undefined> {
    let unsent = items
    const errors: unknown[] = []
    for (const { kind, attachmentIds } of plan) {
      const taken: Taken[] = []
      for (const id of attachmentIds) {
        if (cancelled.aborted) break
        try {
          taken.push(await take(media, selectionId, id))
        } catch (error) {
          errors.push(error)
        }
      }
      if (taken.length === 0) continue
      try {
        cancelled.throwIfAborted()
        // The words are for all of them, and go with the first that gets there.
        await send(kind, taken, unsent === items ? plan[0].caption : undefined)
        unsent = unsent.filter(({ id }) => !taken.some(({ item }) => item.id === id))
      } catch (error) {
        errors.push(error)
        await media.discard(taken.map(({ uri }) => uri))
      }
    }
    return errors.length > 0 ? { unsent, code: failureOf(errors[0]) } : undefined
  }
}
