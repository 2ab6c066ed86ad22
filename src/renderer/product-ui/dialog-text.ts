/*
 * Holds text styles in two line heights, 17 and 20, with colours taken from the shared theme.
 */
import type { TextStyle } from '@quorl/ui-shared/components'
import { C } from '@quorl/ui-shared/theme'

/** Labels of a dialog's buttons, for the `textStyle` of `PrimaryButton`. */
export const DesktopDialogCancelText: TextStyle = { lineHeight: 17, color: C.ink }
/**
 * Sets no colour, so whatever draws the text decides on it.
 */
export const DesktopDialogConfirmText: TextStyle = { lineHeight: 17 }
export const ContactCancelText: TextStyle = { lineHeight: 20, color: C.inkAccent }
export const ContactConfirmText: TextStyle = { lineHeight: 20 }
export const WarningText: TextStyle = { lineHeight: 20, color: C.danger }
