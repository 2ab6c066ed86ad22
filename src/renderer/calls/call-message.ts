/*
 * Pairs the call record bubble with the placeholder's menu, as the view for messages of kind
 * "call".
 */
import { type MessageBodyView, PLACEHOLDER } from '../chat/index.ts'
import { MessageCallRecordBubble } from './message-call-record-bubble.tsx'

export const CALL_MESSAGE: MessageBodyView<'call'> = {
  Bubble: MessageCallRecordBubble,
  Menu: PLACEHOLDER.Menu,
}
