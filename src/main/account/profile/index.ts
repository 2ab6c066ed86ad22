/** How the signed-in account shows itself to others. */
export {
  type AccountProfile,
  createAccountProfile,
  type OwnAvatarCache,
} from './account-profile.ts'
