/** The dialog in which messages, or a card, are sent to other chats. */
export { ChatForwardDialog } from './chat-forward-dialog.tsx'
export { forwardPart } from './forward-part.tsx'
export { ForwardTargetsDialog } from './forward-targets-dialog.tsx'
