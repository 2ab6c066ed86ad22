/** The members whom a group's composer names. */
export { ComposerMentions } from './composer-mentions.tsx'
export type { ComposerMentionInput, MentionSearchView } from './mention-search.ts'
