/** An open one-to-one conversation, as the page shows and drives it. */
export { type ChatThreadOptions, createChatThread } from './chat-thread.ts'
export { excerpt } from './excerpt.ts'
export { type MediaType, messageContent } from './message-content.ts'
export { statusOf } from './message-view.ts'
export { createPaging } from './paging.ts'
