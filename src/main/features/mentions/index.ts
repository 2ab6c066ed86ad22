/** Whom the messages and drafts of a group name. */
export {
  createDraftMentions,
  everyoneLabel,
  type MentionHandle,
  type MentionTarget,
  projectDraftMentions,
} from './draft-mentions.ts'
export { createMentionSpanProjection, latestUnreadMention } from './mention-spans.ts'
