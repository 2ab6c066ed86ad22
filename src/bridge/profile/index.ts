/** The account's own profile. */
export {
  type MyProfileCommand,
  type MyProfileHandle,
  type MyProfileSnapshot,
  type MyProfileView,
  type ProfileEditorState,
  type ProfileOwner,
  type ProfilesClient,
  parseMyProfileRequest,
} from './my-profile.ts'
