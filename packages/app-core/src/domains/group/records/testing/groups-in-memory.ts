import { createGroupsStore } from '../index.ts'

const nothing = async () => {}
const never = async (): Promise<never> => {
  throw new Error('there is no database')
}

/** An account's groups without a database, which lose everything when the program ends. */
export const groupsInMemory = (serverTimeNow: () => number) =>
  createGroupsStore({
    repository: {
      getAccountDb: () => null,
      openAccountDb: never,
      loadMyGroups: never,
      loadDissolvedGroupIds: never,
      loadGroupMembers: never,
      upsertMyGroup: nothing,
      removeMyGroup: nothing,
      replaceGroupMembers: nothing,
      upsertGroupMember: nothing,
      removeGroupMember: nothing,
    },
    serverTimeNow,
  })
