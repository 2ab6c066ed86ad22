import { sessionIdOf } from '@quorl/app-core/domains/conversation'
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
  'assertCurrent' | 'core' | 'data' | 'maySend' | 'scope' | 'window'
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
  const { core, data, maySend, assertCurrent, scope, window } = thread
  const { messages } = core
  const { conversationId, session } = scope

  async function send(
    kind: AttachmentPlanGroup['kind'],
    taken: readonly Taken[],
    caption?: string,
  ): Promise<void> {
    assertCurrent()
    const conversation = messages.getConversation(conversationId)
    const sessionId = conversation && sessionIdOf(conversation, messages.ownerDid())
    // One that was deleted is still there for a while, and would come back.
    if (!sessionId || data.prefs.getPref(sessionId).deleted) {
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
  async function sendHeld(
    media: AttachmentMedia,
    { leaseId, items }: SendLease,
    plan: readonly AttachmentPlanGroup[],
    cancelled: AbortSignal,
  ) {
    const signal = AbortSignal.any([media.work.signal(), cancelled])
    const sent = new Set<string>()
    const errors: unknown[] = []
    for (const { kind, attachmentIds } of plan) {
      const taken: Taken[] = []
      for (const item of items.filter(({ id }) => attachmentIds.includes(id))) {
        try {
          signal.throwIfAborted()
          taken.push({ item, uri: await media.stage(item, files.sendSource(leaseId, item.token)) })
        } catch (error) {
          errors.push(error)
        }
      }
      if (taken.length === 0) continue
      try {
        signal.throwIfAborted()
        // The words are for all of them, and go with the first that gets there.
        await send(kind, taken, sent.size === 0 ? plan[0].caption : undefined)
        for (const { item } of taken) sent.add(item.id)
      } catch (error) {
        errors.push(error)
        await media.discard(taken.map(({ uri }) => uri))
      }
    }
    return { sent, errors }
  }

  return async function sendAll(
    media: AttachmentMedia,
    { selectionId, items }: ChatFileSelection,
    plan: readonly AttachmentPlanGroup[],
    cancelled: AbortSignal,
  ): Promise<Unsent | undefined> {
    let lease: SendLease
    try {
      // All at once: from here on the user may delete them, or take the disk away.
      const ids = new Set(items.map(({ id }) => id))
      lease = await files.retainForSend(window.id, session, selectionId, ids)
    } catch (error) {
      return { unsent: items, code: failureOf(error) }
    }
    const { sent, errors } = await sendHeld(media, lease, plan, cancelled)
    await files.releaseSend(lease.leaseId).catch((error) => {
      const code = failureOf(error)
      console.warn('[desktop-attachments] lease_release_failed', { code })
    })
    const unsent = items.filter(({ id }) => !sent.has(id))
    if (unsent.length === 0) return
    return { unsent, code: errors.length > 0 ? failureOf(errors[0]) : 'ERR_FILE_UNAVAILABLE' }
  }
}
