/** Colours by role. Some roles share a value today; each can change alone. */
export const C = {
  ink: '#1A1A1A',
  inkTitle: '#1D1930',
  inkAccent: '#483F61',
  inkSheet: '#2C2640',
  link: '#3B82F6',
  textSecondary: '#8A8F9C',
  textTertiary: '#9AA3AF',
  textLabel: '#94A3B8',
  textPreview: '#5C616D',
  textSlate: '#5A6472',
  white: '#FFFFFF',
  bgPage: '#F5F6FA',
  divider: '#EDEEF3',
  borderStrong: '#E5E9F0',
  dividerAlt: '#EDF0F5',
  searchIcon: '#9AA3AF',
  chevron: '#C4C7D0',
  surfaceLilac: '#D6CFE4',
  surfaceLilacSoft: '#ECE9F4',
  conversationSelected: '#F5F3F9',
  desktopMenuShadow: 'rgba(0,0,0,0.14)',
  desktopOnline: '#2EA525',
  desktopFailedBackground: '#FCE4E4',
  desktopFailedText: '#BA1C1C',
  surfaceDeep: '#2A2735',
  mediaPlaceholder: '#E6E9EF',
  locateBand: '#ECE9F4',
  brandFrom: '#6366F1',
  brandTo: '#8B5CF6',
  danger: '#EF4444',
  success: '#22C55E',
  callAccept: '#2EA525',
  privacyBadge: '#FFBB00',
  switchOff: '#CBD2DD',
  sheetGrabber: '#CBD2DD',
  black: '#000000',
} as const

/** Corner radii. */
export const R = {
  xs: 5,
  sm: 8,
  md: 12,
  button: 14,
  lg: 16,
  xl: 20,
  xxl: 24,
  hero: 34,
  pill: 9999,
} as const

/** Spacing steps. */
export const S = { xxs: 2, xs: 4, sm: 8, md: 12, lg: 16, xl: 24, xxl: 32 } as const

/**
 * The styles in `T` carry no weight of their own: medium and bold are separate families, so a
 * weight is chosen by its family name. A renamed family must match the name under which the font
 * is loaded.
 */
export const FontFamily = {
  regular: 'NotoSansSC-Regular',
  medium: 'NotoSansSC-Medium',
  bold: 'NotoSansSC-Bold',
  monoRegular: 'RobotoMono-Regular',
  monoMedium: 'RobotoMono-Medium',
  pwMask: 'KestroPwMask',
} as const

/**
 * Only the three proportional families are taken out here, because `tinyMono` leaves its family to
 * whoever uses it.
 */
const { regular, medium, bold } = FontFamily
/**
 * The line height is an absolute length and not a factor, so a changed font size needs a new line
 * height beside it. `type(regular, 12, 14.4)` gives a 12 pixel font on lines of 14.4 pixels, which
 * is 1.2 times the size.
 */
const type = (fontFamily: string, fontSize: number, lineHeight: number) =>
  ({ fontFamily, fontSize, lineHeight }) as const

/** Text styles for `AppText`, in pixels. */
export const T = {
  titleLg: type(bold, 28, 33.6),
  titleMd: type(bold, 22, 28),
  titleSm: type(medium, 19, 25),
  itemTitle: type(medium, 17, 22),
  itemTitleRegular: type(regular, 17, 22),
  bodyMedium: type(medium, 15, 22),
  body: type(regular, 15, 22),
  captionMedium: type(medium, 13, 18),
  caption: type(regular, 13, 18),
  labelMedium: type(medium, 11, 14),
  label: type(regular, 11, 14),
  buttonText: type(medium, 16, 19.2),
  menuItem: type(regular, 16, 19.2),
  buttonTextBold: type(bold, 16, 19.2),
  hint: type(regular, 14, 16.8),
  hintMedium: type(medium, 14, 16.8),
  tiny: type(regular, 12, 14.4),
  tinyMedium: type(medium, 12, 14.4),
  /** Its user names the monospaced family. */
  tinyMono: { fontSize: 12, lineHeight: 15.8 },
} as const

/** Gradients between two points, which are fractions of the filled box. */
export const G = {
  button: { colors: [C.brandFrom, C.brandTo], stops: [0.14, 0.86], start: [0, 0], end: [1, 1] },
  avatar: { colors: [C.brandFrom, C.brandTo], stops: [0, 1], start: [0, 0.5], end: [1, 0.5] },
  callAccept: { colors: ['#3DA67C', '#208062'], stops: [0, 1], start: [0.5, 0], end: [0.5, 1] },
} as const

/**
 * This colour stands outside `C`, so the stylesheet variables, which are built from `C`, `R` and
 * `S`, hold no entry for it. Code that needs it has to import the constant.
 */
export const SHADOW_BASE = '#0F1622'

/** Phones cast these; a desktop page draws none. */
export const Shadow = { floating: {}, tabBar: {} } as const
