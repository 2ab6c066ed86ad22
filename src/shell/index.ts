/** The desktop as the program sees it: windows with guarded pages, their bridge, system services. */
export type {
  ApplicationMenu,
  BridgeHost,
  Clipboard,
  Dialogs,
  FileFilter,
  Frame,
  Ipc,
  MenuItem,
  NotificationEvents,
  Notifications,
  Page,
  PageEvents,
  PageRequest,
  Paths,
  Picture,
  Power,
  SafeStorage,
  SchemeHandler,
  SchemeRequest,
  SchemeResponse,
  Session,
  Shell,
  ShellEvents,
  ShellOptions,
  ShellWindow,
  Size,
  System,
  SystemName,
  SystemNotification,
  Tray,
  TrayOptions,
  WindowEvents,
  WindowOptions,
} from './api.ts'
export { systemLanguage } from './language.ts'
export { mediaUrl } from './media-url.ts'
export { paths } from './paths.ts'
export { assertPlatform, openDialogs } from './platform.ts'
export { startShell } from './start.ts'
