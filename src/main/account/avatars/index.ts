/** Pictures of people and groups: those on this installation, and those that a form lets choose. */
export {
  type AvatarFlow,
  type AvatarPickers,
  createGroupAvatarHost,
  type GroupAvatarHost,
} from './avatar-host.ts'
export { createAvatarScheme } from './avatar-scheme.ts'
export {
  builtinAvatarIdOf,
  builtinAvatarRef,
  builtinAvatarUrl,
  isDesktopAvatarRef,
  shownAvatarUrl,
} from './avatar-url.ts'
export { createFormAvatars, type FormAvatars, type FormAvatarsPorts } from './form-avatars.ts'
export { createImagePickers, type ImagePickerPorts } from './image-pickers.ts'
export {
  createStoredAvatars,
  type StoredAvatars,
  type StoredAvatarsPorts,
} from './stored-avatars.ts'
