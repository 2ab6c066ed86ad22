/** What the pages and their dialogs are framed with. */
export { Avatar } from './avatar.tsx'
export { AvatarCatalog } from './avatar-catalog.tsx'
export { type AvatarChooser, createAvatarChooser } from './avatar-chooser.ts'
export { DesktopConfirmDialog } from './desktop-confirm-dialog.tsx'
export { DesktopDeleteDialog } from './desktop-delete-dialog.tsx'
export { DesktopDialog } from './desktop-dialog.tsx'
export { DesktopDialogHeading } from './desktop-dialog-heading.tsx'
export { DesktopMenu, type DesktopMenuProps, type MenuItem, MenuTools } from './desktop-menu.tsx'
export { DesktopModal } from './desktop-modal.tsx'
export {
  ContactCancelText,
  ContactConfirmText,
  DesktopDialogCancelText,
  DesktopDialogConfirmText,
  WarningText,
} from './dialog-text.ts'
export { DialogToast } from './dialog-toast.tsx'
export { drawQr } from './draw-qr.ts'
export { EmptyState } from './empty-state.tsx'
export { GroupAvatar } from './group-avatar.tsx'
export { IconButton } from './icon-button.tsx'
export { ListRow } from './list-row.tsx'
export { MenuIcon, type MenuIconName } from './menu-icon.tsx'
export { isMenuKey } from './menu-key.ts'
export { Picture } from './picture.tsx'
export type { MenuAnchor } from './place-menu.ts'
export { inOrder, type Wrapper, wrapped } from './places.tsx'
export { useScrollIndicators } from './scroll-indicators.ts'
export { SearchField } from './search-field.tsx'
export { SearchList, type SearchListText } from './search-list.tsx'
export { stepByArrows } from './step-by-arrows.ts'
export { TitleBar, type TitleBarProps, type WindowActions } from './title-bar.tsx'
export { Toast, type ToastRequest } from './toast.tsx'
export { createToasts, type Toasts } from './toasts.ts'
export { useOnce } from './use-once.ts'
export { waitingText } from './waiting-text.tsx'
export { WORKSPACE_LOCALE } from './workspace-locale.ts'
export { workspaceWindowActions } from './workspace-window-actions.ts'
