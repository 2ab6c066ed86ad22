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

type Thread = Pick<Parameters<CreateThreadFeature>[0], 'core' | 'maySend' | 'scope' | 'window'>

export type SentFiles = Pick<ChatFiles, 'releaseSend' | 'retainForSend' | 'sendSource'>

/** What did not get into the chat, and why. */
interface Unsent {
  readonly unsent: readonly ChatFileAsset[]
  readonly code: ErrorCode
}

const FULL: readonly unknown[] = ['ENOSPC', 'EDQUOT', 'ERR_MEDIA_STORAGE_FULL']

function failureOf(error: unknown): ErrorCode {
  const { code } = Object(error)
  if (FULL.includes(code)) return 'ERR_DISK_FULL'
  return /^ERR_[A-Z_]+$/.test(code) ? code : 'ERR_SEND_FAILED'
}

/** Brings files into a chat, message by message. From there they leave in the background. */
export function createFileSender({ core, maySend, scope, window }: Thread, files: SentFiles) {
  const { messages } = core
  const { conversationId, session } = scope

  async function sendGroup(
    media: AttachmentMedia,
    { leaseId, items }: SendLease,
    { kind, attachmentIds, caption }: AttachmentPlanGroup,
    cancelled: AbortSignal,
  ): Promise<void> {
    const chosen = attachmentIds.flatMap((id) => items.find((item) => item.id === id) ?? [])
    const uris: string[] = []
    try {
      for (const item of chosen) {
        cancelled.throwIfAborted()
        uris.push(await media.stage(item, files.sendSource(leaseId, item.token)))
      }
      cancelled.throwIfAborted()
      const [first] = chosen
      files.sendSource(leaseId, first.token) // fails where the account has changed
      if (!messages.getConversation(conversationId)) {
        throw new DesktopSessionError('ERR_MESSAGE_NOT_FOUND')
      }
      maySend()
      const picks = chosen.map(({ mime, width: w, height: h, durationMs, bytes: size }, at) => ({
        uri: uris[at],
        ...{ mime, w, h, durationMs, size },
      }))
      const [{ uri, mime, w, h, size }] = picks
      const { name } = first
      const started = await (kind === 'file'
        ? messages.sendMediaMessage(conversationId, uri, mime, w, h, { kind, name, caption, size })
        : messages.sendAlbumMessage(conversationId, picks, caption))
      if (started.ok) return
      const isTooLarge = started.reason === 'too-large'
      throw new DesktopSessionError(isTooLarge ? 'ERR_FILE_TOO_LARGE' : 'ERR_FILE_UNAVAILABLE')
    } catch (error) {
      await media.discard(uris)
      throw error
    }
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
    let lease: SendLease | undefined
    try {
      const ids = new Set(items.map(({ id }) => id))
      lease = await files.retainForSend(window.id, session, selectionId, ids)
      for (const group of plan) {
        // The words are for all of them, and go with the first that gets there.
        const caption = unsent === items ? plan[0].caption : undefined
        try {
          await sendGroup(media, lease, { ...group, caption }, cancelled)
          unsent = unsent.filter(({ id }) => !group.attachmentIds.includes(id))
        } catch (error) {
          errors.push(error)
        }
      }
    } catch (error) {
      errors.push(error)
    }
    if (lease) {
      await files.releaseSend(lease.leaseId).catch((error) => {
        const code = failureOf(error)
        console.warn('[desktop-attachments] lease_release_failed', { code })
      })
    }
    return errors.length > 0 ? { unsent, code: failureOf(errors[0]) } : undefined
  }
}
