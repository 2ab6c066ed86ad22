/** What the pages say, in every locale of the interface. */
export {
  type Direction,
  directionOf,
  languageOf,
  systemUiLocale,
  UI_LOCALES,
  type UiLocale,
} from '../locales/index.ts'
export { fill, type TextKey, text } from './catalogs.ts'
export {
  DESKTOP_CHAT_TEXT,
  DESKTOP_FORWARD_TEXT,
  desktopAttachmentText,
  desktopFileText,
  desktopViewerText,
  formatDesktopDeleteMessages,
  formatDesktopForwardSummary,
} from './desktop-chat.ts'
export { DESKTOP_CONVERSATIONS_TEXT } from './desktop-conversations.ts'
export { DESKTOP_GROUP_MENTION_TEXT } from './desktop-group-mention.ts'
export {
  type LoginText,
  localeNamesIn,
  loginText,
  WELCOME_THEMES,
  type WelcomeTheme,
} from './desktop-login.ts'
export { DESKTOP_SHELL_TEXT, type ShellLabels } from './desktop-shell.ts'
export { formatGroupJoinPreviewMembers } from './group-join-preview.ts'
export { isolated } from './isolated.ts'
export { localeTable } from './locale-table.ts'
export { EVERYONE } from './packed.ts'
