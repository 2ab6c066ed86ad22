/*
 * Gives the window's frame its texts by locale, parsed on first read.
 */
import { localeTable } from './locale-table.ts'

export type ShellLabels = (typeof DESKTOP_SHELL_TEXT)['en']

/** The window's frame. */
export const DESKTOP_SHELL_TEXT = localeTable('DESKTOP_SHELL_TEXT')
