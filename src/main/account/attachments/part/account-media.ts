import { messageStateOf } from '@quorl/app-core/api'
import {
  changeRow,
  conversationOf,
  createMediaOutgoing,
  isMediaPayload,
  type MediaOutgoing,
  rowOf,
} from '@quorl/app-core/domains/message'
import type { AccountPart, PartPorts } from '../../pipeline/index.ts'
import type { AttachmentMedia } from '../attachment-media.ts'

/** What becomes of messages with pictures, films and files, from the choice until they have left. */
export function createAccountMedia(
  { core, data, transport, work, texts }: PartPorts,
  { mediaUpload, sizes, pendingSources, discard, leftStaged }: AttachmentMedia,
) {
  const state = messageStateOf(core)
  const { chats, messages } = data
  let made: MediaOutgoing | undefined
  let leftOver = leftStaged
  let endWatch: (() => void) | undefined

  /** It sends as the texts do, which come to be after this. */
  function outgoing(): MediaOutgoing {
    const { delivery, reviveConvOnSend, markSendFailed, noteNumber, numberFor } = texts()
    made ??= createMediaOutgoing(state, {
      ...delivery,
      nextId: () => ({ id: state.nextLocalId('m'), sequence: state.idSequence }),
      reviveConversation: reviveConvOnSend,
      isConnected: () => transport.state === 'connected',
      markSendFailed,
      noteNumber,
      numberFor,
      isPersistReady: messages.isPersistReady,
      flushWrites: messages.flushWrites,
      mediaUpload,
      sizes,
      pendingSources,
      work,
    })
    return made
  }

  const findRow = (convId: string, rowId: string) => rowOf(conversationOf(state, convId), rowId)

  function deleteMessagesLocal(convId: string, rowIds: readonly string[]): void {
    const rows = rowIds.flatMap((id) => findRow(convId, id) ?? [])
    texts().deleteMessagesLocal(convId, rowIds)
    void outgoing().discardMediaSources(convId, rows)
  }

  return {
    async catchUp() {
      const { settleLeftRows } = outgoing()
      endWatch ??= state.subscribe(settleLeftRows)
      settleLeftRows()

      // The program may have ended before the message of a chosen file was written.
      const db = data.database.getAccountDb()
      if (!db || leftOver.length === 0) return
      const needed = new Set(await chats.pendingMediaUris(db))
      await discard(leftOver.filter((uri) => !needed.has(uri)))
      leftOver = []
    },
    stop: () => endWatch?.(),

    timeline: {
      sendExistingMedia: (...message) => outgoing().sendExistingMedia(...message),
      discardMediaSources: (convId, rows) => outgoing().discardMediaSources(convId, rows),
      stopConversationFileSends: (_, convId) => outgoing().stopConversationFileSends(convId),
      media: {
        isMediaPayload,
        message: findRow,
        async persistSequence(db, convId, message, mediaSendSeq) {
          await chats.upsertMessage(db, convId, { ...message, mediaSendSeq })
        },
        applySequence(convId, rowId, mediaSendSeq) {
          changeRow(state, convId, rowId, (row) => ({ ...row, mediaSendSeq }))
        },
        inFlight: (...row) => outgoing().isMediaInFlight(...row),
        stopAll: () => outgoing().stopAllFileSends(),
      },
    },

    commands: {
      sendMediaMessage: (...message) => outgoing().sendMediaMessage(...message),
      sendAlbumMessage: (...message) => outgoing().sendAlbumMessage(...message),
      deleteMessagesLocal,
      deleteMessageLocal: (convId, rowId) => deleteMessagesLocal(convId, [rowId]),

      resend(convId, rowId, reuseSeq) {
        const isMedia = isMediaPayload(findRow(convId, rowId)?.text ?? '')
        return isMedia ? outgoing().resend(convId, rowId) : texts().resend(convId, rowId, reuseSeq)
      },
    },
  } satisfies AccountPart
}
