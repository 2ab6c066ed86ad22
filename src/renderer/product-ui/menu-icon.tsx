import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'

/** What brings each glyph to the middle of its box for the eye, from the left and from the top. */
const OFFSETS = {
  menuPin: [-1.4, 1.14],
  menuMute: [1.3, 1.3],
  menuHide: [1, 1],
  menuDelete: [1, 1],
  menuRetry: [0, 0],
  menuMarkRead: [-0.4, -0.4],
  menuCreateGroup: [0.41, 0.49],
  menuCreatePrivacyGroup: [0.4, 0.4],
  menuCreateContact: [-0.51, 0.13],
  menuReply: [-1.6, -2.4],
  menuCopy: [0.1, 0.1],
  menuForward: [-1.4, -1.9],
  menuTranslate: [-0.2, -0.2],
  menuEdit: [-0.9, -0.1],
  menuSelect: [0.1, 0.1],
  menuRevealFile: [0, 0],
  menuSaveFile: [0, 0],
} satisfies Partial<Record<ShellAssetName, [left: number, top: number]>>

export type MenuIconName = keyof typeof OFFSETS

/** The glyph of a menu's entry. */
export function MenuIcon({ name }: { name: MenuIconName }) {
  const { src, width, height } = shellAsset(name)
  const [left, top] = OFFSETS[name]
  return <img src={src} alt="" draggable={false} style={{ left, top, width, height }} />
}
