/** The dialog in which messages, or a card, are sent to other chats. */
export { forwardPart } from './forward-part.tsx'
export { ForwardTargetsDialog } from './forward-targets-dialog.tsx'
