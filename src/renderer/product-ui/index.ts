/** What the pages and their dialogs are framed with. */
export { Avatar } from './avatar.tsx'
export { DesktopConfirmDialog } from './desktop-confirm-dialog.tsx'
export { DesktopDeleteDialog } from './desktop-delete-dialog.tsx'
export { DesktopDialogHeading } from './desktop-dialog-heading.tsx'
export { DesktopModal } from './desktop-modal.tsx'
export {
  ContactCancelText,
  ContactConfirmText,
  DesktopDialogCancelText,
  DesktopDialogConfirmText,
  WarningText,
} from './dialog-text.ts'
export { GroupAvatar } from './group-avatar.tsx'
export { IconButton } from './icon-button.tsx'
export { Picture } from './picture.tsx'
export { useScrollIndicators } from './scroll-indicators.ts'
export { stepByArrows } from './step-by-arrows.ts'
export { TitleBar, type TitleBarProps, type WindowActions } from './title-bar.tsx'
export { Toast, type ToastRequest } from './toast.tsx'
export { waitingText } from './waiting-text.tsx'
export { windowActions } from './window-actions.ts'
export { WORKSPACE_LOCALE } from './workspace-locale.ts'
