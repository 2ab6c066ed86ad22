import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import {
  assets,
  type LoginAssetName,
  type ShellAssetName,
} from '../../packages/ui-shared/src/assets/index.ts'
import { C } from '../../packages/ui-shared/src/theme/index.ts'

const modules = resolve(import.meta.dirname, '../../node_modules')

type Icons = { readonly [K in ShellAssetName | LoginAssetName]?: string }

/** Which icon of `lucide-static` shows under which name, by its colour. */
const OUTLINES: Readonly<Record<string, Icons>> = {
  [C.textSlate]: {
    menuReply: 'reply',
    menuCopy: 'copy',
    menuForward: 'forward',
    menuTranslate: 'languages',
    menuEdit: 'pencil',
    menuSelect: 'circle-check',
    menuRetry: 'rotate-cw',
    menuRevealFile: 'folder-open',
    menuSaveFile: 'download',
    menuMarkRead: 'message-circle-check',
    menuPin: 'pin',
    menuMute: 'bell-off',
    menuHide: 'eye-off',
    menuCreateGroup: 'users-round',
    menuCreatePrivacyGroup: 'shield-user',
    menuCreateContact: 'user-round-plus',
    messageEditHistory: 'history',
    messageReactionsMore: 'chevron-down',
    messageReactionsCollapse: 'chevron-up',
    messageSelectionForward: 'forward',
    attachmentMenuMedia: 'image',
    attachmentMenuFile: 'file',
    attachmentFile: 'file',
    groupMuteBack: 'arrow-left',
    groupMuteLock: 'lock',
    groupCreateChoose: 'circle-user-round',
    groupCreateUpload: 'image-up',
    groupRequestReject: 'x',
    accountSelect: 'user-round-check',
    contactSort: 'arrow-up-down',
    twoFactorEye: 'eye',
    twoFactorEyeOff: 'eye-off',
  },
  [C.inkAccent]: {
    groupAnnouncementSpeaker: 'megaphone',
    groupInfoMessage: 'message-circle',
    groupInfoMute: 'bell-off',
    groupInfoSearch: 'search',
    groupInfoMore: 'ellipsis',
    groupInfoMembers: 'users-round',
    groupInfoAdd: 'user-round-plus',
    groupInfoInvite: 'link',
    groupInfoMedia: 'images',
    groupInfoDescription: 'notebook-text',
    groupInfoAnnouncement: 'megaphone',
    groupInfoRequests: 'user-round-check',
    groupRequestApprove: 'check',
    contactProfileMessage: 'message-circle',
    contactProfileCall: 'phone',
    contactProfileMute: 'bell-off',
    contactProfileUnmute: 'bell',
    contactProfileSearch: 'search',
    contactProfileMore: 'ellipsis',
    accountSwitchRing: 'loader-circle',
    accountAdd: 'plus',
    accountCheck: 'check',
    accountQuickAdd: 'plus',
    accountQuickCheck: 'check',
    attachmentDrop: 'upload',
    callCardPhone: 'phone',
    callCardVideo: 'video',
    fileMessageDocument: 'file-text',
    fileMessageDownload: 'arrow-down-to-line',
    fileMessageCancel: 'x',
  },
  [C.danger]: {
    menuDelete: 'trash-2',
    messageSelectionDelete: 'trash-2',
    groupRemoveMember: 'user-round-minus',
    accountRemove: 'trash-2',
    contactProfileBlock: 'ban',
  },
  [C.desktopFailedText]: { callCardPhoneAlert: 'phone-missed', callCardVideoAlert: 'video-off' },
  [C.searchIcon]: { messageForwardSearch: 'search' },
  [C.chevron]: { groupEditChevron: 'chevron-right' },
  // On pictures and on the dark ground of the viewer.
  [C.white]: {
    mediaDownload: 'arrow-down',
    mediaCancelDownload: 'x',
    viewerSave: 'download',
    viewerClose: 'x',
    viewerPrevious: 'chevron-left',
    viewerFile: 'file',
  },
}

/** The same for icons that are filled. */
const SHAPES: Readonly<Record<string, Icons>> = {
  [C.white]: { viewerPlay: 'play', viewerSeekThumb: 'circle' },
  '#00000066': { viewerArrowBackground: 'circle' },
  [C.privacyBadge]: { groupOwnerCrown: 'crown' },
}

/** The marks of others, from `simple-icons`, in their own colours. */
const MARKS: Readonly<Record<string, Icons>> = {
  '#4285F4': { loginGoogle: 'google', browserLoginGoogle: 'google', settingsGoogle: 'google' },
  [C.black]: { loginApple: 'apple', browserLoginApple: 'apple' },
  '#3B99FC': { loginWalletConnect: 'walletconnect' },
  '#3C3C3D': { settingsEthereum: 'ethereum' },
  // Both lie on a disc of their colour.
  [C.white]: { settingsPolygon: 'polygon', settingsBnb: 'bnbchain' },
}

/** The icons of the packages lie on a grid of this many units, and fill most of it. */
const GRID = 24
const FILLED = 0.88

/** Small signs in a large field, which would get lost. */
const ZOOM: Readonly<Record<string, number>> = {
  menuReply: 1.15,
  menuForward: 1.15,
  messageSelectionForward: 1.15,
  fileMessageCancel: 1.6,
  mediaCancelDownload: 1.25,
  viewerSeekThumb: 1.1,
  viewerArrowBackground: 1.3,
  groupOwnerCrown: 1.15,
  groupRequestReject: 1.2,
  groupEditChevron: 1.2,
  accountQuickAdd: 1.2,
  messageForwardSearch: 1.1,
}

/** How far from their middle these show, in pixels: the menu puts its own into a box off it. */
const SHIFT: Readonly<Record<string, readonly [right: number, down: number]>> = {
  menuPin: [1, -1.6],
  menuReply: [-0.3, 0.5],
  menuForward: [0.1, 0.6],
  menuEdit: [0.2, -0.6],
  menuCreateContact: [0.5, -0.2],
  groupOwnerCrown: [0, 1],
}

/** Width of a line in pixels: a small icon has finer ones, but never in proportion. */
const strokeOf = (size: number): number =>
  [
    { below: 15, width: 1.2 },
    { below: 18, width: 1.3 },
    { below: 22, width: 1.5 },
    { below: 40, width: 1.75 },
  ].find(({ below }) => size < below)?.width ?? size / 20

const bodyOf = (file: string): string => {
  const svg = readFileSync(join(modules, file), 'utf8')
  const start = svg.indexOf('>', svg.indexOf('<svg')) + 1
  return svg.slice(start, svg.lastIndexOf('</svg>')).trim()
}

interface Icon {
  readonly name: string
  readonly file: string
  readonly colour: string
  readonly isOutline: boolean
}

const listOf = (
  table: Readonly<Record<string, Icons>>,
  folder: string,
  isOutline = false,
): Icon[] =>
  Object.entries(table).flatMap(([colour, icons]) =>
    Object.entries(icons).map(([name, icon]) => ({
      name,
      file: `${folder}/${icon}.svg`,
      colour,
      isOutline,
    })),
  )

function draw({ name, file, colour, isOutline }: Icon): [path: string, svg: string] {
  const asset = assets.find((asset) => asset.name === name)
  if (!asset) throw new Error(`There is no picture named ${name}`)
  const { path, width, height } = asset
  // A menu's icons are recorded in many sizes, and should look alike.
  const size = name.startsWith('menu') ? 20 : Math.min(width, height)
  const pixel = GRID / size / FILLED / (ZOOM[name] ?? 1)
  const [right, down] = SHIFT[name] ?? [0, 0]
  const view = [width / 2 + right, height / 2 + down].map((middle) => GRID / 2 - middle * pixel)
  const paint = isOutline
    ? `fill="none" stroke="${colour}" stroke-width="${(strokeOf(size) * pixel).toFixed(3)}" stroke-linecap="round" stroke-linejoin="round"`
    : `fill="${colour}"`
  const box = [...view, width * pixel, height * pixel].map((value) => value.toFixed(3)).join(' ')
  return [
    path,
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="${box}" ${paint}>${bodyOf(file)}</svg>`,
  ]
}

/** The pictures that come from packages, by their path beside the page. */
export const drawIcons = (): ReadonlyMap<string, string> =>
  new Map(
    [
      ...listOf(OUTLINES, 'lucide-static/icons', true),
      ...listOf(SHAPES, 'lucide-static/icons'),
      ...listOf(MARKS, 'simple-icons/icons'),
    ].map(draw),
  )
