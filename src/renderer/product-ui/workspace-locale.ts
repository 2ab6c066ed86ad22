import type { UiLocale } from '@quorl/ui-shared/i18n'

/** The workspace with its chats speaks one language, whatever the system's is. */
export const WORKSPACE_LOCALE: UiLocale = 'zh-Hans'
