/** Colours, type and measures of the pages. */
export {
  GROUP_AVATAR_PALETTE,
  GROUP_AVATAR_RATIO,
  groupAvatarColorIndex,
} from './group-avatar.ts'
export { C, FontFamily, G, R, S, SHADOW_BASE, Shadow, T } from './tokens.ts'
export { themeVariables } from './variables.ts'
