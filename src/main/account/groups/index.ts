/** The account's groups, between its messages and its forms. */
export {
  type AccountGroupsPart,
  createAccountGroups,
  type GroupDirectory,
} from './account-groups.ts'
export type { GroupFacts } from './group-runtime.ts'
export type { DesktopGroupServices } from './group-services.ts'
export type {
  GroupInfoData,
  GroupInfoFields,
  GroupMemberAccess,
  OpenGroupInfo,
} from './ports.ts'
