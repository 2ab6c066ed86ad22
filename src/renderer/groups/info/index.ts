/** A group's panel beside its chat, with the owner's editor and the texts about the group. */
export { groupInfoPart } from './group-info-part.tsx'
