/** The desktop around the program: its facts, its notices and the badge at the program's icon. */
export { createDesktopPlatform } from './platform.ts'
export { bindUnreadBadge, type UnreadBadgePorts } from './unread-badge.ts'
