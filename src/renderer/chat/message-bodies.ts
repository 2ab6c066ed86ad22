import { MessageActionMenu } from './message-action-menu.tsx'
import { OtherMessagePlaceholder } from './message-placeholder.tsx'
import type { MessageBodies, MessageBodyView } from './open-chat.ts'
import { TextMessageBubble } from './text-message-bubble.tsx'
import type { MessageRow } from './thread-page.ts'

/** The line for this very message. */
export const bodyViewOf = (bodies: MessageBodies, { body }: MessageRow): MessageBodyView =>
  bodies[body.kind] as MessageBodyView

export const TEXT_MESSAGE: MessageBodyView<'text'> = {
  Bubble: TextMessageBubble,
  Menu: MessageActionMenu,
}

/** For a body that this program can't draw yet. */
export const PLACEHOLDER: MessageBodyView = {
  Bubble: OtherMessagePlaceholder,
  Menu: MessageActionMenu,
  isPlaceholder: true,
}
