/** The avatars that the program brings, and who has which of them without having chosen. */
export {
  AVATAR_GROUPS,
  type AvatarSlug,
  BUILTIN_AVATAR_URI_PREFIX,
  BUILTIN_AVATARS,
  type BuiltinAvatar,
  builtinAvatarById,
  builtinAvatarFor,
  builtinAvatarIdFor,
} from './catalog.ts'
