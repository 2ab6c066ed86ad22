/** An open conversation, as the page shows and drives it. */
export { createChatThread } from './chat-thread.ts'
export { excerpt } from './excerpt.ts'
export { messageContent } from './message-content.ts'
export { statusOf } from './message-view.ts'
export { createPaging } from './paging.ts'
