import type { AccountGroups } from '../account-groups.ts'

const nothing = () => {}
const done = async () => {}

function unavailable(): never {
  throw new Error('ERR_CAPABILITY_UNAVAILABLE')
}

const refused = async () => unavailable()

/** For a host that has no groups: what comes for them passes, and nothing can be sent to them. */
export const NO_GROUPS: AccountGroups = {
  ingestGroupKey: done,
  onGroupKeyReq: done,
  markGroupSentRead: nothing,
  decodePrivacyLeave: () => undefined,
  applyPrivacyLeave: done,
  getMyGroupIds: () => [],
  subscribeMyGroups: () => nothing,
  activate: nothing,
  refreshGroupSubs: nothing,
  recoverRestoredGroupKeys: nothing,
  reconcilePrivacyMembership: done,
  pullGroup: done,
  pullGroups: done,
  mergeStoredGroupReaction: async () => true,
  releaseGroupSubscriptions: nothing,
  clearGroupState: nothing,
  encodePrivacyLeave: unavailable,
  sendGroupReactionWire: refused,
  sendPrivacyGroupReactionWire: refused,
  sendGroupEditWire: refused,
  sendPrivacyGroupEditWire: refused,
}
