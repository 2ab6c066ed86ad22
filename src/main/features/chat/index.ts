/** The account's messages, as windows show and drive them. */

/** What is in a message. */
export { excerpt } from '../../../bridge/chat/index.ts'
export { createChatServer, readThreadRequest } from './chat-server.ts'
export { type ChatPorts, createChatFeature, createChatOpener } from './server.ts'
/** What an open chat is made of, for those who add to it. */
export { openThread } from './thread/chat-thread.ts'
export { createComposer } from './thread/composer.ts'
export { createCopying } from './thread/copying.ts'
export { type CreateMessageBody, textBody, undecryptableBody } from './thread/message-body.ts'
export { describeMessage, displayFileName, messageContent } from './thread/message-content.ts'
export { statusOf } from './thread/message-view.ts'
export { createHistory } from './thread/paging.ts'
export { createReactions } from './thread/reactions.ts'
export { createResending } from './thread/resending.ts'
export { createSelection } from './thread/selection.ts'
export type {
  AnyThreadCommand,
  CreateThreadFeature,
  DraftMentions,
  FeatureCommands,
  OpenConversation,
  ThreadPorts,
} from './thread/thread-feature.ts'
export { outwardName, type ThreadKind } from './thread/thread-kind.ts'
export type { ChatThreadOptions, ThreadParts } from './thread/thread-options.ts'
