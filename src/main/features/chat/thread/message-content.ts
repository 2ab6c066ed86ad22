import {
  type ChatMessage,
  type MediaFrame,
  mediaFrameReady,
  parseContactCard,
  parseInviteCard,
  parseMedia,
  parseReply,
  type Quote,
} from '@quorl/app-core/domains/message'
import { parseMention } from '@quorl/app-core/domains/message/chat/wire'
import { anchorFromLocalId } from '@quorl/app-core/lib'
import type { MessageAction } from '../../../../bridge/chat/index.ts'

const MEDIA_WORDS = { file: '文件', image: '图片', video: '视频', voice: '语音' } as const

export type MediaType = keyof typeof MEDIA_WORDS

export interface MessageContent {
  /** Nothing but what a person has typed. */
  readonly isPlain: boolean
  /** The message in one line; empty where it has no words. */
  readonly summary: string
  readonly quote?: Quote
  readonly mediaType?: MediaType
}

const isMediaType = (type: string): type is MediaType => Object.hasOwn(MEDIA_WORDS, type)

/** Rows that no person has written. */
const isNotice = ({ call, meeting, system, undecryptable }: ChatMessage): boolean =>
  Boolean(call || meeting || system || undecryptable)

/** The last part of the name that the sender gave, if it can be shown as a file's name. */
function fileNameOf({ name = '' }: MediaFrame): string | undefined {
  const last = name.split(/[/\\]/).at(-1)?.trim() ?? ''
  const hasControls = Array.from(last).some((character) => character < ' ')
  return ['', '.', '..'].includes(last) || hasControls ? undefined : last
}

function mediaSummary(frame: MediaFrame, type: MediaType): string {
  const { caption, durationMs = 0 } = frame
  if (caption) return caption
  const name = type === 'file' ? fileNameOf(frame) : undefined
  if (name) return name
  const isTimed = type === 'voice' && durationMs > 0
  return isTimed ? `${MEDIA_WORDS.voice} ${Math.round(durationMs / 1000)}″` : MEDIA_WORDS[type]
}

export function messageContent(row: ChatMessage): MessageContent {
  const { text } = row
  const frame = parseMedia(text)
  if (frame && isMediaType(frame.mediaType)) {
    const { mediaType } = frame
    return { isPlain: false, summary: mediaSummary(frame, mediaType), mediaType }
  }
  const reply = parseReply(text)
  const words = reply?.text ?? parseMention(text)?.text ?? text
  if (!isNotice(row) && !words.includes('\0')) {
    return { isPlain: true, summary: words, quote: reply?.quote }
  }
  if (parseContactCard(text)) return { isPlain: false, summary: '[名片]' }
  return { isPlain: false, summary: parseInviteCard(text) ? '[群聊邀请]' : '' }
}

function actionsOf(row: ChatMessage, { isPlain, summary }: MessageContent): MessageAction[] {
  const frame = parseMedia(row.text)
  const isComplete = !frame || mediaFrameReady(frame)
  if (summary === '' || isNotice(row) || !isComplete) return ['delete-local']
  const actions: MessageAction[] = ['delete-local', 'reply', 'copy', 'forward', 'select']
  // Others know the message by its number, which it has once it is out.
  if (!anchorFromLocalId(row.id)) return actions
  return isPlain && row.fromMe ? [...actions, 'react', 'edit'] : [...actions, 'react']
}

/** With what the user may do about it. */
export function describeMessage(row: ChatMessage) {
  const content = messageContent(row)
  return { ...content, actions: actionsOf(row, content) }
}
