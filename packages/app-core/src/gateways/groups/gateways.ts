import type { StorePorts } from '../store/index.ts'
import { createGroupInvites } from './group-invites.ts'
import { createGroupMembers } from './group-members.ts'
import { createGroupRecords } from './group-records.ts'
import { createMyGroups } from './my-groups.ts'
import { createPrivacyInvites } from './privacy-invites.ts'
import { createPrivacyMembers } from './privacy-members.ts'
import { createPrivacyRecords } from './privacy-records.ts'

export type GroupGateway = ReturnType<typeof createGroupGateway>

/** Normal groups, whose members the store knows by their accounts. */
export function createGroupGateway(store: StorePorts) {
  const { upsertMyGroupRef, listMyGroups, deleteMyGroupRef } = createMyGroups(store)
  return {
    ...createGroupRecords(store),
    ...createGroupMembers(store),
    ...createGroupInvites(store),
    upsertMyGroupRef,
    listMyGroups,
    deleteMyGroupRef,
  }
}

export type PrivacyGroupGateway = ReturnType<typeof createPrivacyGroupGateway>

/** Privacy groups, whose members are keys. Only the account's own index knows which are its own. */
export function createPrivacyGroupGateway(store: StorePorts) {
  const { upsertMyPrivacyGroupRef, listMyPrivacyGroups } = createMyGroups(store)
  return {
    ...createPrivacyRecords(store),
    ...createPrivacyMembers(store),
    ...createPrivacyInvites(store),
    upsertMyPrivacyGroupRef,
    listMyPrivacyGroups,
  }
}
