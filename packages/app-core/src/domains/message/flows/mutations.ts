import {
  anchorFromLocalId,
  createKeyedQueue,
  didKey,
  firstUrl,
  type HlcValue,
  LOCAL_SYSTEM_DEV,
  type MessageOrder,
  messageOf,
} from '../../../lib/index.ts'
import type { LinkPreview } from '../chat/wire/index.ts'
import {
  ambiguousPrivacyAnchor,
  anchorOfRowId,
  type ChatMessage,
  type Conversation,
  changeRow,
  conversationOf,
  conversationOfGroup,
  conversationWith,
  type MessageState,
  type MessageStorage,
  type RowChange,
  rowOf,
} from '../timeline/index.ts'
import type { ApplyReaction, ReactionChange } from './reactions.ts'

export interface MessageRoute {
  readonly peerDid?: string
  readonly groupId?: string
  readonly privacyGroupId?: string
}

export interface Editor {
  readonly did?: string
  readonly deviceHex?: string
  readonly privacy?: boolean
}

type Edit = [
  newText: string,
  editedAt: number,
  editor: Editor,
  preview?: LinkPreview,
  /** Where the same edit can come again, at another time. */
  name?: string,
]

export type EditSender = (
  route: MessageRoute,
  targetId: string,
  newText: string,
  anchorHlc?: HlcValue,
  preview?: LinkPreview,
) => Promise<void>

export type ReactionSender = (
  route: MessageRoute,
  targetId: string,
  emoji: string,
  op: ReactionChange,
) => Promise<void>

/** What is changed while a sender is missing stays on this device. */
export interface MutationPorts extends Pick<MessageStorage, 'changeStoredRows' | 'findStoredRows'> {
  /** Empty while nobody is signed in. */
  accountDid(): string
  /** Somebody whose messages are refused puts no words on the screen by changing old ones. */
  allowsIncoming(peerDid: string): boolean
  writeMessage(convId: string, row: ChatMessage): void
  editSender(): EditSender | null | undefined
  reactionSender(): ReactionSender | null | undefined
  applyReactionLocal: ApplyReaction
  fetchLinkPreview(url: string): Promise<LinkPreview | null>
}

interface Authorship {
  readonly editorDid?: string
  readonly editorDeviceHex?: string
  readonly authorDid?: string
  readonly authorDeviceHex?: string
  readonly privacy?: boolean
}

/** Where members are anonymous, the signing key stands for the person. */
export function editorMatchesAuthor(names: Authorship): boolean {
  const { editorDid, editorDeviceHex, authorDid, authorDeviceHex, privacy } = names
  const [editor, author] = privacy
    ? [editorDeviceHex?.toLowerCase(), authorDeviceHex?.toLowerCase()]
    : [editorDid && didKey(editorDid), authorDid && didKey(authorDid)]
  return Boolean(editor) && editor === author
}

export const routeOf = ({ kind, groupId, did }: Conversation): MessageRoute => {
  if (!groupId) return { peerDid: did }
  return kind === 'privacy' ? { privacyGroupId: groupId } : { groupId }
}

export function anchorClockOf(
  { kind }: Conversation,
  { order }: ChatMessage,
): HlcValue | undefined {
  if (kind === 'privacy' || !order || order.dev === LOCAL_SYSTEM_DEV) return
  return { l: order.l, c: order.c }
}

/**
 * The row that others know by this id. It has a suffix where another account had taken the id, and its
 * earlier one while the answer to an own message is still to come.
 */
function rowIdFor(conversation: Conversation, targetId: string): string {
  if (rowOf(conversation, targetId)) return targetId
  const isMeant = ({ id, fromMe, sentDev, sentSeq }: ChatMessage) =>
    anchorOfRowId(id) === targetId || (fromMe && `${sentDev}:${sentSeq}` === targetId)
  return conversation.messages.find(isMeant)?.id ?? targetId
}

const withEdit = (row: ChatMessage, text: string, ts: number): ChatMessage => ({
  ...row,
  text,
  editedAt: ts,
  edits: [...(row.edits ?? [{ text: row.text, ts: row.ts }]), { text, ts }],
})

export type MessageMutations = ReturnType<typeof createMessageMutations>

/** Changes messages after they were sent: here at once, and on the other side by messages. */
export function createMessageMutations(state: MessageState, ports: MutationPorts) {
  const { writeMessage, editSender, reactionSender, applyReactionLocal } = ports
  const changeInTurn = createKeyedQueue()

  function change(
    convId: string,
    rowId: string,
    update: (row: ChatMessage) => ChatMessage,
  ): ChatMessage | undefined {
    const row = changeRow(state, convId, rowId, update)
    if (row) writeMessage(convId, row)
    return row
  }

  const authorOf = (conversation: Conversation, row: ChatMessage): string | undefined => {
    if (row.fromMe) return ports.accountDid()
    return row.senderDid ?? (conversation.groupId ? undefined : conversation.did)
  }

  function applyIncomingEdit(convId: string, targetId: string, ...edit: Edit): void {
    const [newText, takenAt, editor, preview, name] = edit
    const conversation = conversationOf(state, convId)
    if (!conversation) return

    const apply: RowChange = (row) => {
      const isAuthor = editorMatchesAuthor({
        editorDid: editor.did,
        editorDeviceHex: editor.deviceHex,
        authorDid: authorOf(conversation, row),
        authorDeviceHex: anchorFromLocalId(targetId)?.deviceHex ?? row.sentDev,
        privacy: editor.privacy,
      })
      if (!isAuthor) {
        const who = editor.did ?? editor.deviceHex ?? '(未知)'
        console.warn(`[chat] 丢弃非原作者的编辑:target=${targetId} editor=${who}`)
        return row
      }
      // Whoever sends it again gets a later time for it.
      const known = name && row.editTimes?.[name]
      const editedAt = Math.min(takenAt, known || takenAt)
      const noted =
        name && known !== editedAt
          ? { ...row, editTimes: { ...row.editTimes, [name]: editedAt } }
          : row
      const { editedAt: lastEdit = 0 } = row
      // It is the one that shows, and had come later at first.
      if (known && known === lastEdit) return noted === row ? row : { ...noted, editedAt }
      if (preview && newText === row.text) {
        return row.linkPreview === preview ? noted : { ...noted, linkPreview: preview }
      }
      // Own edits have this device's time. One that lies ahead is from before the clock was set back.
      const isTrue = known || !row.fromMe || lastEdit <= state.serverTimeNow()
      if (isTrue && editedAt <= lastEdit) return noted
      return { ...withEdit(noted, newText, editedAt), ...(preview && { linkPreview: preview }) }
    }

    const row = rowOf(conversation, targetId)
    if (!row) ports.changeStoredRows(convId, { id: targetId }, apply)
    const edited = row && apply(row)
    if (!edited || edited === row) return
    change(convId, targetId, () => edited)
    state.persistConversation(convId)
  }

  async function attachPreview(convId: string, rowId: string, text: string): Promise<void> {
    const url = firstUrl(text)
    const preview = url && (await ports.fetchLinkPreview(url))
    if (!preview) return
    await changeInTurn(rowId, async () => {
      const row = change(convId, rowId, (before) => ({ ...before, linkPreview: preview }))
      const conversation = conversationOf(state, convId)
      if (!row || !conversation) return
      const anchorHlc = anchorClockOf(conversation, row)
      await editSender()?.(routeOf(conversation), rowId, row.text, anchorHlc, preview)
    })
  }

  return {
    /**
     * For changes that show here only once they are sent. A preview goes out with the text as it is,
     * and would bring the earlier one back.
     */
    changeInTurn,
    applyIncomingEdit,

    applyIncomingEditByPeer(peerDid: string, targetId: string, ...edit: Edit): void {
      const conversation = conversationWith(state, peerDid)
      const [, , { did = '' }] = edit
      const isOwn = didKey(did) === didKey(ports.accountDid())
      if (!conversation || !(isOwn || ports.allowsIncoming(peerDid))) return
      applyIncomingEdit(conversation.id, rowIdFor(conversation, targetId), ...edit)
    },

    applyIncomingGroupEdit(groupId: string, targetId: string, ...edit: Edit): void {
      const conversation = conversationOfGroup(state, groupId)
      if (!conversation || ambiguousPrivacyAnchor(conversation, targetId)) return
      const [, , { did }] = edit
      const isTheirs = (row: ChatMessage) =>
        editorMatchesAuthor({ editorDid: did, authorDid: authorOf(conversation, row) })
      const holder = rowOf(conversation, targetId)
      // Another member may have taken the id of the author's message.
      const beside =
        did && holder && !isTheirs(holder)
          ? conversation.messages.find((row) => anchorOfRowId(row.id) === targetId && isTheirs(row))
          : undefined
      applyIncomingEdit(conversation.id, beside?.id ?? rowIdFor(conversation, targetId), ...edit)
    },

    /** Also while it is still on its way. Nobody can tell before the conversations are loaded. */
    async lacksMessage(peerDid: string, targetId: string): Promise<boolean> {
      if (!state.loaded) return false
      const conversation = conversationWith(state, peerDid)
      if (!conversation) return true
      const id = rowIdFor(conversation, targetId)
      if (rowOf(conversation, id)) return false
      return (await ports.findStoredRows(conversation.id, [id])).length === 0
    },

    applyIncomingReaction(
      peerDid: string,
      targetId: string,
      reactorId: string,
      emoji: string,
      op: ReactionChange,
      order?: MessageOrder,
    ): void {
      const conversation = conversationWith(state, peerDid)
      if (!conversation || !(reactorId === 'me' || ports.allowsIncoming(peerDid))) return
      const rowId = rowIdFor(conversation, targetId)
      applyReactionLocal(conversation.id, rowId, reactorId, emoji, op, order)
    },

    applyIncomingGroupReaction(
      groupId: string,
      targetId: string,
      reactorId: string,
      emoji: string,
      op: ReactionChange,
      reactedAt: number,
    ): void {
      const conversation = conversationOfGroup(state, groupId)
      if (!conversation || ambiguousPrivacyAnchor(conversation, targetId)) return
      const rowId = rowIdFor(conversation, targetId)
      applyReactionLocal(conversation.id, rowId, reactorId, emoji, op, reactedAt)
    },

    /**
     * True when the text changed here, whether or not anybody can be told. Windows edit and react
     * through `createChatActions` instead.
     */
    editMessage(convId: string, rowId: string, written: string): boolean {
      const text = written.trim()
      const conversation = conversationOf(state, convId)
      const row = rowOf(conversation, rowId)
      if (!conversation || !row?.fromMe || text === '' || text === row.text) return false
      const editedAt = state.serverTimeNow()
      change(convId, rowId, (before) => withEdit(before, text, editedAt))
      state.persistConversation(convId)
      editSender()?.(routeOf(conversation), rowId, text, anchorClockOf(conversation, row)).catch(
        (error) => console.warn('[chat] 编辑发送失败:', messageOf(error)),
      )
      return true
    },

    /** The same emoji again takes it back. True when it was added. */
    sendReaction(convId: string, targetId: string, emoji: string): boolean {
      const conversation = conversationOf(state, convId)
      const row = rowOf(conversation, targetId)
      if (!conversation || !row) return false
      const op = row.reactions?.me?.includes(emoji) ? 'remove' : 'add'
      applyReactionLocal(convId, targetId, 'me', emoji, op)
      reactionSender()?.(routeOf(conversation), targetId, emoji, op).catch((error) =>
        console.warn('[chat] 表情回应发送失败:', messageOf(error)),
      )
      return op === 'add'
    },

    /** Receivers never fetch the page themselves: an edit without a new text brings them this. */
    schedulePreview(convId: string, rowId: string, text: string): void {
      attachPreview(convId, rowId, text).catch((error) =>
        console.warn('[link] 补预览失败:', messageOf(error)),
      )
    },
  }
}
