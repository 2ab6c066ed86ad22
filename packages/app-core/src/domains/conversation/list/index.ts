/** The account's conversations, and which of them its list shows. */
export {
  type ConversationTimeline,
  type ConversationTimelinePorts,
  createConversationTimeline,
} from './conversation-timeline.ts'
export { isListedInConversationList, type ListContext } from './listed.ts'
export type { GroupMembership } from './preference-start.ts'
export type { CatchUp } from './removal.ts'
export { searchableText } from './searchable-text.ts'
