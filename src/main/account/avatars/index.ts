/** The pictures that a form lets the user choose, until it is saved. */
export {
  type AvatarFlow,
  type AvatarPickers,
  createGroupAvatarHost,
  type GroupAvatarHost,
} from './avatar-host.ts'
export { builtinAvatarUrl } from './avatar-url.ts'
export { createFormAvatars, type FormAvatars, type FormAvatarsPorts } from './form-avatars.ts'
