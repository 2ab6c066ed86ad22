/** The account's groups, as its forms work on them. */
export type {
  GroupCreateInput,
  GroupCreationPort,
  GroupInfoData,
  GroupInfoFields,
  GroupMemberAccess,
  OpenGroupInfo,
} from './ports.ts'
