/** The members whom a group's composer names. */
export { ComposerMentions } from './composer-mentions.tsx'
export type { MentionSearch, MentionSearchView } from './mention-search.ts'
