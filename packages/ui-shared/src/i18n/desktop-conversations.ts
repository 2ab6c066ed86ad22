import { localeTable } from './locale-table.ts'

/** Hints where no conversation shows. */
export const DESKTOP_CONVERSATIONS_TEXT = localeTable('DESKTOP_CONVERSATIONS_TEXT')
