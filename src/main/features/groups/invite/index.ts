/** Ways into a group: invitations that others have sent, and the group's own. */
export { createGroupInvitesFeature } from './feature.ts'
