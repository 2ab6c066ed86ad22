import { localeTable } from './locale-table.ts'

/** States of the list of members to mention. */
export const DESKTOP_GROUP_MENTION_TEXT = localeTable('DESKTOP_GROUP_MENTION_TEXT')
