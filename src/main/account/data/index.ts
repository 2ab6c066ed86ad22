/** What the program has of the signed-in account, with or without a network. */

export { type AccountData, requireParts } from './account-data.ts'
export { createAccountDatabase } from './account-database.ts'
export type { ContactDirectory } from './contact-directory.ts'
export {
  type ConversationData,
  type ConversationDataOptions,
  createConversationData,
  type SystemEvents,
} from './conversation-data.ts'
export { conversationName } from './conversation-name.ts'
export { type FindData, requireData } from './find-data.ts'
export type {
  AccountTransfers,
  ChatActions,
  ConversationDisplay,
  DesktopMyProfile,
  InstalledServices,
  PeerPresenceView,
} from './installed.ts'
export { listedConversationPref } from './listed-pref.ts'
export type { MessageName, MessageNames, RowId } from './message-names.ts'
export { oncePerTurn } from './once-per-turn.ts'
