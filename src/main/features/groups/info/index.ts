/** A group's panel beside its chat, the owner's editor, and what is written about the group. */
export { createGroupInfoFeature, type GroupInfoPorts } from './feature.ts'
export { createGroupInfoData } from './group-info-data.ts'
