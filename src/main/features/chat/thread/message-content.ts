import {
  type ChatMessage,
  type ContactCard,
  contentOf,
  type InviteCard,
  type MediaFrame,
  mediaFrameReady,
  type Quote,
} from '@quorl/app-core/domains/message'
import { anchorFromLocalId } from '@quorl/app-core/lib'
import type { MessageAction } from '../../../../bridge/chat/index.ts'

const mediaNames = { file: '文件', image: '图片', video: '视频', voice: '语音' } as const

type MediaType = keyof typeof mediaNames

export interface MessageContent {
  /** Nothing but what a person has typed. */
  readonly plain: boolean
  /** The message in one line; empty where it has no words. */
  readonly summary: string
  readonly quote?: Quote
  readonly media?: MediaFrame & { readonly mediaType: MediaType }
  readonly card?: ContactCard
  readonly invite?: InviteCard
}

const isKnown = (frame: MediaFrame): frame is MediaFrame & { mediaType: MediaType } =>
  Object.hasOwn(mediaNames, frame.mediaType)

/** Rows that no person has written. */
const isNotice = ({ call, meeting, system, undecryptable }: ChatMessage): boolean =>
  Boolean(call || meeting || system || undecryptable)

/** The last part of the name that the sender gave, if it can be shown as a file's name. */
export function displayFileName(name = ''): string | undefined {
  const last = name.split(/[/\\]/).at(-1)?.trim() ?? ''
  const hasControls = Array.from(last).some((character) => character < ' ')
  return ['', '.', '..'].includes(last) || hasControls ? undefined : last
}

function mediaSummary({ mediaType, name, caption, durationMs = 0 }: MediaFrame, word: string) {
  if (caption) return caption
  if (mediaType === 'file') return displayFileName(name) ?? word
  const isTimed = mediaType === 'voice' && durationMs > 0
  return isTimed ? `${word} ${Math.round(durationMs / 1000)}″` : word
}

/** Nothing that could be read out. */
const SILENT: MessageContent = { plain: false, summary: '' }

export function messageContent(row: ChatMessage): MessageContent {
  const content = contentOf(row.text)
  switch (content.kind) {
    case 'words': {
      const { words: summary, quote } = content
      return isNotice(row) ? SILENT : { plain: true, summary, quote }
    }
    case 'media': {
      const { frame: media } = content
      if (!isKnown(media)) return SILENT
      return { plain: false, summary: mediaSummary(media, mediaNames[media.mediaType]), media }
    }
    case 'contact':
      return { plain: false, summary: '[名片]', card: content.card }
    case 'invite':
      return { plain: false, summary: '[群聊邀请]', invite: content.card }
    case 'unknown':
      return SILENT
  }
}

function actionsOf(row: ChatMessage, { plain, summary, media }: MessageContent): MessageAction[] {
  const isComplete = !media || mediaFrameReady(media)
  if (summary === '' || isNotice(row) || !isComplete) return ['delete-local']
  const actions: MessageAction[] = ['delete-local', 'reply', 'copy', 'forward', 'select']
  // Others know the message by its number, which it has once it is out.
  if (!anchorFromLocalId(row.id)) return actions
  return plain && row.fromMe ? [...actions, 'react', 'edit'] : [...actions, 'react']
}

/** With what the user may do about it. */
export function describeMessage(row: ChatMessage) {
  const content = messageContent(row)
  return { ...content, actions: actionsOf(row, content) }
}
