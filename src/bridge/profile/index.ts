/** The account's own profile. */
export {
  type MyProfileCommand,
  type MyProfileData,
  type MyProfileHandle,
  type MyProfileRequest,
  type MyProfileView,
  type ProfileEditorState,
  type ProfileOwner,
  type ProfilesClient,
  parseMyProfileRequest,
} from './my-profile.ts'
