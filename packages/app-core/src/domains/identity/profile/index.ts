/** How the signed-in account presents itself. */
export { createMyProfile, type MyProfile, type MyProfilePorts } from './my-profile.ts'
export type { MyProfileRecord } from './profile-record.ts'
export {
  createProfileService,
  type ProfileService,
  type ProfileServicePorts,
} from './profile-service.ts'
