/*
 * Sends one planned group of leased files as one message, and lets the caller wait until it has
 * settled. `send` stages the files, checks that sending is still allowed and returns the uri of
 * the first one. `whenSettled` takes that uri to find the row being sent and follows it through a
 * subscription. Nothing here queues groups, so the order holds if the caller awaits both steps
 * before the next group.
 */
import { rowOf } from '@quorl/app-core/domains/message'
import type { AttachmentPlanGroup } from '../../../../bridge/chat/index.ts'
import type { AttachmentMedia } from '../../../account/attachments/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { CreateThreadFeature } from '../../chat/index.ts'
import type { ChatFiles, SendLease } from '../files/chat-files.ts'

type Thread = Pick<Parameters<CreateThreadFeature>[0], 'core' | 'maySend' | 'scope'>

export type LeasedFiles = Pick<ChatFiles, 'sendSource'>

/** Sends one message after the other, so that they stand in the order of the files. */
export function createGroupSender({ core, scope, maySend }: Thread, files: LeasedFiles) {
  const { messages } = core
  const { conversationId } = scope

  async function send(
    media: AttachmentMedia,
    { leaseId, items }: SendLease,
    { kind, attachmentIds, caption }: AttachmentPlanGroup,
    assertOpen: () => void,
  ): Promise<string> {
    // Follows the order of the plan, not of the lease, and drops ids that the lease does not hold.
    const chosen = attachmentIds.flatMap((id) => items.find((item) => item.id === id) ?? [])
    const uris: string[] = []
    try {
      for (const item of chosen) {
        uris.push(await media.stage(item, files.sendSource(leaseId, item.token)))
      }
      // Staging took time, so the state is checked now. There is no await between here and the
      // send call, so nothing can change in between.
      assertOpen()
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
      if (started.ok) return uri
      const isTooLarge = started.reason === 'too-large'
      throw new DesktopSessionError(isTooLarge ? 'ERR_FILE_TOO_LARGE' : 'ERR_FILE_UNAVAILABLE')
    } catch (error) {
      // Discards what was staged up to the error, which may be some of the files.
      await media.discard(uris)
      throw error
    }
  }

  /** Completes when the message that begins with this file has left, has failed or is gone. */
  async function whenSettled(uri: string, signal: AbortSignal): Promise<void> {
    const rows = () => messages.getConversation(conversationId)?.messages ?? []
    const id = rows().find(({ status, mediaUri }) => status === 'sending' && mediaUri === uri)?.id
    // Already settled, or the conversation is gone: there is nothing to wait for.
    if (id === undefined) return
    const isSending = () =>
      rowOf(messages.getConversation(conversationId), id)?.status === 'sending'
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    const interrupt = () => reject(new DesktopSessionError('ERR_STALE_SESSION'))
    const check = () => isSending() || resolve()
    const release = messages.subscribe(check)
    signal.addEventListener('abort', interrupt, { once: true })
    // An already aborted signal fires no event, so it is handled by hand. This runs before
    // `check`, and the first to settle the promise wins. Both follow the subscription, so no
    // change slips through between looking and listening.
    if (signal.aborted) interrupt()
    check()
    try {
      await promise
    } finally {
      release()
      signal.removeEventListener('abort', interrupt)
    }
  }

  return { send, whenSettled }
}
