/** The account's conversations: its list of them, and how it keeps each. */
export {
  type ConversationTimeline,
  type ConversationTimelinePorts,
  createConversationTimeline,
  isListedInConversationList,
  searchableText,
} from './list/index.ts'
export {
  type ConversationDraft,
  type ConversationPreference,
  type ConvPrefsStore,
  comparePrefForList,
  createConvPrefsStore,
  defaultPref,
  directSessionId,
  groupSessionId,
  hasMentionOfMe,
  isMutedNow,
  isVisible,
  lastActiveAtOf,
  makeDraft,
  type PrefSync,
  restoreDraft,
  sessionIdOf,
} from './preferences/index.ts'
