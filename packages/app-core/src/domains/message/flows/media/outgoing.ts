import { AppCoreError, coreLog, messageOf } from '../../../../lib/index.ts'
import { isMediaPayload, mediaFrameItems, mediaFrameReady, parseMedia } from '../../frames/index.ts'
import {
  createMediaSendTasks,
  type MediaSender,
  type MediaSizeCheck,
  type MediaSizeInspector,
  type PendingSources,
} from '../../media/index.ts'
import {
  type ChatMessage,
  changeRow,
  conversationOf,
  type MessageState,
  rowOf,
} from '../../timeline/index.ts'
import { insertOwnRow, type OwnRowPorts, traceNewRow } from '../own-rows.ts'
import { createLeftRows } from './left-rows.ts'
import {
  type MediaKind,
  type MediaPick,
  maxBytesOf,
  placeholderOf,
  prepareFrame,
} from './preparing.ts'
import {
  createMediaOutbox,
  createMediaPublishing,
  type MediaOutboxPorts,
  type PublishingPorts,
} from './publishing.ts'
import { createUploadTurns } from './upload-turns.ts'

export interface MediaOutgoingPorts
  extends Omit<MediaOutboxPorts, 'flush'>,
    Omit<PublishingPorts, 'texts'>,
    OwnRowPorts {
  reviveConversation(convId: string): void
  isPersistReady(): boolean
  /** Whether the database has all that was written until now. */
  flushWrites(): Promise<boolean>
  readonly mediaUpload: MediaSender
  readonly sizes: MediaSizeInspector
  readonly pendingSources: PendingSources
  /** All that the account sends: it can be refused, and interrupted. */
  readonly work: {
    track<T>(operation: () => Promise<T>): Promise<T>
    signal(): AbortSignal
  }
}

export interface MediaOptions {
  readonly kind?: MediaKind
  readonly name?: string
  readonly caption?: string
  readonly durationMs?: number
  readonly size?: number
}

export type MediaSendStart = { readonly ok: true } | Extract<MediaSizeCheck, { ok: false }>

export type MediaOutgoing = ReturnType<typeof createMediaOutgoing>

/**
 * Shows pictures, films and files at once, and sends them in the background. The row keeps all that
 * is needed to go on, and a failed one goes on where it was when the user asks for it.
 */
export function createMediaOutgoing(state: MessageState, ports: MediaOutgoingPorts) {
  const { work, writeMessage, pendingSources, markSendFailed } = ports
  const { beginFileSend, isSending, stopFileSend, ...tasks } = createMediaSendTasks()
  const owner = () => state.ownerDid ?? ''
  const isMediaInFlight = (convId: string, rowId: string) => isSending(owner(), convId, rowId)
  const texts = ports.outbox
  const delivery = { ...ports, texts, outbox: createMediaOutbox({ ...ports, flush }) }
  const publish = createMediaPublishing(state, delivery)
  const inUploadTurn = createUploadTurns()
  const settleLeftRows = createLeftRows(state, { ...delivery, isSending: isMediaInFlight })

  const findRow = (convId: string, rowId: string) => rowOf(conversationOf(state, convId), rowId)

  function readRow(convId: string, rowId: string, signal: AbortSignal) {
    signal.throwIfAborted()
    const row = findRow(convId, rowId)
    const frame = row && parseMedia(row.text)
    if (frame) return { ...row, frame }
    throw new AppCoreError('ERR_CANCELLED', 'the message is gone')
  }

  async function flush(): Promise<void> {
    if (ports.isPersistReady() && (await ports.flushWrites())) return
    throw new AppCoreError('ERR_MEDIA_STORAGE_NOT_READY', 'the message cannot be stored')
  }

  /** Completes when the row is on the disk: what follows may be cut short at any time. */
  async function store(convId: string, rowId: string, change: Partial<ChatMessage>): Promise<void> {
    const row = changeRow(state, convId, rowId, (before) => ({ ...before, ...change }))
    if (row) writeMessage(convId, row)
    await flush()
  }

  /** Counts in whole percent, and never back. It is complete only when the message has left. */
  function showProgress(convId: string, rowId: string, ratio: number): void {
    const progress = Math.min(99, Math.round(ratio * 100)) / 100
    const row = findRow(convId, rowId)
    if (row?.status !== 'sending' || progress <= (row.progress ?? 0)) return
    changeRow(state, convId, rowId, (before) => ({ ...before, progress }))
  }

  async function upload(
    convId: string,
    rowId: string,
    signal: AbortSignal,
    noteProgress: () => void,
  ): Promise<void> {
    const { frame, pendingMediaUris = [] } = readRow(convId, rowId, signal)
    await flush()
    const isUploaded = mediaFrameReady(frame)
    coreLog().trace(isUploaded ? 'media.resume_uploaded' : 'media.retained', { id: rowId })
    if (isUploaded) return
    const text = await prepareFrame(frame, pendingMediaUris, {
      mediaUpload: ports.mediaUpload,
      owner: owner(),
      messageId: rowId,
      signal,
      onProgress(ratio) {
        noteProgress()
        showProgress(convId, rowId, ratio)
      },
    })
    readRow(convId, rowId, signal)
    await store(convId, rowId, { text, progress: 0.99 })
  }

  /** Whoever opens the message finds its files where those of others are. */
  async function archive(convId: string, rowId: string, signal: AbortSignal): Promise<void> {
    const { frame, pendingMediaUris: uris } = readRow(convId, rowId, signal)
    if (!uris) return
    const kind = frame.mediaType === 'file' ? 'file' : undefined
    const items = mediaFrameItems(frame)
    const kept = await pendingSources.archivePendingSources(uris, owner(), items, kind)
    readRow(convId, rowId, signal)
    if (kept.some((uri, at) => uri === uris[at])) return
    await store(convId, rowId, {
      mediaUri: kept[0],
      mediaUris: kept.length > 1 ? kept : undefined,
      pendingMediaUris: undefined,
    })
    await pendingSources.removePendingSources(uris)
  }

  /** Never fails: the row tells what has become of it. One that was interrupted is left alone. */
  async function send(convId: string, rowId: string): Promise<void> {
    const account = work.signal()
    const task = beginFileSend(owner(), convId, rowId)
    const signal = AbortSignal.any([account, task.signal])
    const leave = () => publish(convId, rowId, signal)
    try {
      const { frame, pendingMediaUris } = readRow(convId, rowId, signal)
      // What is forwarded takes its place here and now: the text behind it would overtake it.
      if (!pendingMediaUris && mediaFrameReady(frame)) await leave()
      else {
        await inUploadTurn({
          chat: convId,
          signal,
          async upload(noteProgress) {
            await upload(convId, rowId, signal, noteProgress)
            await archive(convId, rowId, signal)
          },
          leave,
        })
      }
    } catch (error) {
      const message = messageOf(error)
      console.warn('[chat] 媒体发送失败:', { id: rowId, message })
      const reason = message.startsWith('MEDIA_') ? message : `上传失败: ${message}`
      if (!account.aborted) markSendFailed(convId, rowId, reason)
    } finally {
      task.finish()
      settleLeftRows()
    }
  }

  /** The row is there when this returns. */
  function begin(convId: string, text: string, uris?: readonly string[]): void {
    ports.reviveConversation(convId)
    const row = insertOwnRow(state, ports, convId, {
      text,
      ts: state.serverTimeNow(),
      status: 'sending',
      progress: 0,
      ...(uris && {
        mediaUri: uris[0],
        mediaUris: uris.length > 1 ? [...uris] : undefined,
        pendingMediaUris: [...uris],
      }),
    })
    const conversation = conversationOf(state, convId)
    if (!row || !conversation) return
    traceNewRow(conversation, row)
    work
      .track(() => send(convId, row.id))
      .catch((error) => markSendFailed(convId, row.id, messageOf(error)))
  }

  /** Fails where it has changed since it was chosen, or the disk has no room to send it. */
  async function retainFile({ uri, size }: MediaPick, signal: AbortSignal): Promise<void> {
    if (size === undefined) return
    try {
      await pendingSources.retainPendingFile(owner(), uri, size, signal)
    } catch (error) {
      const { code } = Object(error)
      console.warn('[chat] retain_file_failed', { code, message: messageOf(error) })
      throw error
    }
  }

  async function sendPicks(
    convId: string,
    kind: MediaKind,
    picks: readonly MediaPick[],
    words: Pick<MediaOptions, 'name' | 'caption'>,
  ): Promise<MediaSendStart> {
    const signal = work.signal()
    const { rejected } = await ports.sizes.partitionMediaBySize(
      picks,
      ({ uri }) => uri,
      (pick) => maxBytesOf(kind, pick),
    )
    const [first] = rejected
    if (first) {
      const what = picks.length > 1 ? '相册' : '媒体'
      console.warn(`[chat] ${what}发送前大小校验失败:`, first.reason, kind, picks.length)
    }
    if (first?.reason === 'too-large') {
      return { ok: false, reason: first.reason, maxBytes: first.maxBytes ?? 0 }
    }
    const isGone = () => signal.aborted || !conversationOf(state, convId)
    if (first || picks.length === 0 || isGone()) return { ok: false, reason: 'unavailable' }
    if (kind === 'file') {
      await retainFile(picks[0], signal)
      if (isGone()) return { ok: false, reason: 'unavailable' }
    }
    const uris = picks.map(({ uri }) => uri)
    begin(convId, placeholderOf(kind, picks, words), uris)
    return { ok: true }
  }

  return {
    /** Both answer when the message is shown; its files are uploaded after that. */
    sendMediaMessage(
      convId: string,
      uri: string,
      mime: string,
      w?: number,
      h?: number,
      { kind = 'image', durationMs, size, ...words }: MediaOptions = {},
    ): Promise<MediaSendStart> {
      return sendPicks(convId, kind, [{ uri, mime, w, h, durationMs, size }], words)
    },
    sendAlbumMessage(
      convId: string,
      picks: readonly MediaPick[],
      caption?: string,
    ): Promise<MediaSendStart> {
      const kind = picks[0]?.mime.startsWith('video/') ? 'video' : 'image'
      return sendPicks(convId, kind, picks, { caption })
    },

    /** True for the text of a file, which is uploaded already: it goes out from here. */
    sendExistingMedia(convId: string, text: string): boolean {
      if (!isMediaPayload(text)) return false
      const frame = parseMedia(text)
      if (frame && mediaFrameReady(frame)) begin(convId, text)
      else {
        const code = 'MEDIA_UPLOAD_INCOMPLETE'
        console.warn('[chat] reject_incomplete_media_forward', { convId, code })
      }
      return true
    },

    /** Goes on with what is missing. Completes when the message has left or failed again. */
    async resend(convId: string, rowId: string): Promise<void> {
      const row = findRow(convId, rowId)
      const frame = row && parseMedia(row.text)
      if (!row || isMediaInFlight(convId, rowId)) return
      const isReady = frame && mediaFrameReady(frame)
      const items = frame ? mediaFrameItems(frame).length : 0
      const sources = row.pendingMediaUris?.length
      if (!frame || (!isReady && sources !== items)) {
        console.warn('[chat] 拦截未上传完成的媒体重发:', { id: rowId, items, sources })
        markSendFailed(convId, rowId, 'MEDIA_SOURCE_UNAVAILABLE')
        return
      }
      await work.track(() => {
        const change = {
          status: 'sending',
          error: undefined,
          progress: isReady ? 0.99 : 0,
        } as const
        const waiting = changeRow(state, convId, rowId, (before) => ({ ...before, ...change }))
        if (waiting) writeMessage(convId, waiting)
        return send(convId, rowId)
      })
    },

    /** Ends the sends of deleted messages, and removes what they were made of. */
    async discardMediaSources(convId: string, rows: readonly ChatMessage[]): Promise<void> {
      const uris = rows.flatMap(({ pendingMediaUris = [] }) => pendingMediaUris)
      try {
        await Promise.all(rows.map(({ id }) => stopFileSend(owner(), convId, id)))
        if (uris.length > 0) await pendingSources.removePendingSources(uris)
      } catch (error) {
        console.warn('[chat] 清理已删除消息的待发送副本失败:', messageOf(error))
      }
    },

    isMediaInFlight,
    settleLeftRows,
    stopConversationFileSends: (convId: string): void =>
      tasks.stopConversationFileSends(owner(), convId),
    stopAllFileSends: tasks.stopAllFileSends,
  }
}
