/** What the pages and their dialogs are framed with. */
export { Avatar } from './Avatar.tsx'
export { DesktopConfirmDialog } from './DesktopConfirmDialog.tsx'
export { DesktopDeleteDialog } from './DesktopDeleteDialog.tsx'
export { DesktopDialogHeading } from './DesktopDialogHeading.tsx'
export { DesktopModal } from './DesktopModal.tsx'
export {
  ContactCancelText,
  ContactConfirmText,
  DesktopDialogCancelText,
  DesktopDialogConfirmText,
  WarningText,
} from './dialog-text.ts'
export { GroupAvatar } from './GroupAvatar.tsx'
export { Picture } from './Picture.tsx'
export { useScrollIndicators } from './scroll-indicators.ts'
export { stepByArrows } from './step-by-arrows.ts'
export { TitleBar, type TitleBarProps, type WindowActions } from './TitleBar.tsx'
export { Toast, type ToastRequest } from './Toast.tsx'
export { waitingText } from './waiting-text.tsx'
