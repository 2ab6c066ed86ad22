/** What the user and the system do with the program, and how it draws attention to itself. */
export {
  createDesktopLifecycle,
  type DesktopLifecycle,
  type LifecycleWindow,
  type NetworkSample,
  type SystemLifecycleEvent,
} from './lifecycle.ts'
export {
  createDesktopNotifications,
  DesktopNotificationError,
  type DesktopNotifications,
  type NativeNotification,
  type NotificationHost,
} from './notifications.ts'
