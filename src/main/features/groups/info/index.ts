/** A group's panel beside its chat, the owner's editor, and what is written about the group. */
export { createGroupInfoData } from './group-info-data.ts'
