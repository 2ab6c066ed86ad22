/** The own profile: what others see of the account, how it is changed, and its card. */
export { createOwnProfile, type OwnProfile, type OwnProfileOptions } from './own-profile.ts'
export { CardShare, editorTitle, OwnProfilePane } from './own-profile-pane.tsx'
export { type ProfileText, profileText } from './profile-text.ts'
