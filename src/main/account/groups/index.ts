/** The account's groups, as its forms and chats have them. */
export type { GroupDirectory } from './directory.ts'
export type { GroupFacts } from './group-runtime.ts'
export type { DesktopGroupServices } from './group-services.ts'
export type { GroupMeta } from './info-metadata.ts'
export type {
  GroupInfoData,
  GroupInfoFields,
  GroupMemberAccess,
  OpenGroupInfo,
} from './ports.ts'
