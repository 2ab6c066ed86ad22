import { type MessageBodyView, MessageFileMenu, TEXT_MESSAGE } from '../chat/index.ts'
import { MessageFileBubble } from './message-file-bubble.tsx'
import { MessageMediaBubble } from './message-media-bubble.tsx'
import { MessageVoiceBubble } from './message-voice-bubble.tsx'

const Menu = TEXT_MESSAGE.Menu as MessageBodyView['Menu']

export const VISUAL_MESSAGE: MessageBodyView<'image' | 'video' | 'album'> = {
  Bubble: MessageMediaBubble,
  Menu,
}
export const VOICE_MESSAGE: MessageBodyView<'voice'> = { Bubble: MessageVoiceBubble, Menu }
export const FILE_MESSAGE: MessageBodyView<'file'> = {
  Bubble: MessageFileBubble,
  Menu: MessageFileMenu,
  isFile: true,
}
