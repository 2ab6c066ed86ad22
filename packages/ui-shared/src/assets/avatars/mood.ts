/*
 * Builds twelve faces, each from a row that picks a head, a colour, eyes and a mouth by key. Eyes
 * and mouths are drawn at fixed places around the middle at 41, and a row may then push them aside
 * a little. The marks are stacked from the head's shadow up to the mouth, and each exported
 * drawing does so when it is called with its suffix.
 */
import {
  bar,
  both,
  bowl,
  chevron,
  disc,
  fitted,
  level,
  moved,
  outline,
  oval,
  sagging,
  smooth,
} from './outlines.ts'
import {
  type Drawing,
  fill,
  INK,
  line,
  type Mark,
  picture,
  rim,
  shifted,
  within,
} from './picture.ts'

/**
 * The vertical middle of the heads. It lies a little below 41, the horizontal one.
 */
const MIDDLE = 41.82

const HEADS = {
  wide: () => oval(41, MIDDLE, 35.26, 30.34),
  tall: () => oval(41, MIDDLE, 29.52, 33.62),
  circle: () => disc(41, MIDDLE, 32.8),
  // It fills the same bounds as the circle, 8.2 to 73.8 across and 9.02 to 74.62 down; only the
  // corners are fuller.
  square: () =>
    outline(
      `M41 ${MIDDLE - 32.8}c29.52 0 32.8 3.28 32.8 32.8c0 29.52 -3.28 32.8 -32.8 32.8c-29.52 0 -32.8 -3.28 -32.8 -32.8c0 -29.52 3.28 -32.8 32.8 -32.8Z`,
    ),
  pebble: () =>
    fitted(smooth('44,9 62,16 71,36 69,57 52,73 29,70 12,53 17,28'), {
      left: 10.55,
      top: 9.14,
      right: 70.8,
      bottom: 73.71,
    }),
}

/**
 * Left and right add up to 82, which keeps the eyes even about 41.
 */
const LEFT = 28.7
const RIGHT = 53.3
const HEIGHT = 36.08

/**
 * Only the pupil moves with down; the white stays at HEIGHT.
 */
const eye = (x: number, radius: number, pupil: number, down = 0): Mark[] => [
  fill(disc(x, HEIGHT, radius), 'white'),
  fill(disc(x, HEIGHT + down, pupil), INK),
]
const open = (radius: number, pupil: number, down?: number) =>
  [LEFT, RIGHT].flatMap((x) => eye(x, radius, pupil, down))

const eyes = {
  large: () => open(6.15, 3.69),
  plain: () => open(5.33, 2.62),
  mischievous: () => [
    ...open(5.33, 2.62, 0.41),
    line(both('M22.96 28.7L34.44 32.8'), 3.28, INK, {}),
  ],
  lookingDown: () => open(5.33, 2.62, 2.13),
  unequal: () => [...eye(LEFT, 4.1, 2.13), ...eye(RIGHT, 5.33, 2.62)],
  // The lid must come last. The pupil's top lies at 34.44, and the lid, 3.28 wide around 34.03,
  // reaches down to 35.67 and covers it.
  heavy: () =>
    [LEFT, RIGHT].flatMap((x) => [
      fill(bowl(x, HEIGHT, 5.33, 2.05), 'white'),
      fill(disc(x, HEIGHT + 0.98, 2.62), INK),
      line(level(x, HEIGHT - 2.05, 11.48), 3.28, INK, {}),
    ]),
  // Here the lid runs through the middle of the eye, and its 12.3 sticks out by 0.82 on either
  // side of the white.
  halfShut: () =>
    [LEFT, RIGHT].flatMap((x) => [
      fill(bowl(x, HEIGHT, 5.33), 'white'),
      fill(bowl(x, HEIGHT, 2.62), INK),
      line(level(x, HEIGHT, 12.3), 3.28, INK, {}),
    ]),
  squeezed: () => [line(both(chevron(LEFT, HEIGHT, 9.02, 7.38)), 3.28)],
}

const lips = (data: string) => line(data, 4.1, INK, {})

const mouths = {
  smile: () => [lips(sagging(41, 50.02, 25.42, 5.33))],
  halfSmile: () => [lips(sagging(41, 50.84, 19.68, 4.3))],
  frown: () => [lips(sagging(41, 55.35, 18.86, -4.1))],
  flat: () => [lips(level(41, 51.25, 13.12))],
  laugh: () => [fill(bowl(41, 50.02, 9.02), INK)],
  grin: () => [
    fill(bowl(41, 49.29, 9.43), INK),
    fill(bar(36.08, 49.29, 9.84, 2.62, 1.31), 'white'),
  ],
  twoTeeth: () => [
    fill(bar(34.03, 47.97, 13.94, 7.79, 3.28), INK),
    fill(both(bar(37.475, 47.97, 2.87, 3.28, 0.6)), 'white'),
  ],
}

interface Mood {
  readonly ground: string
  readonly head: keyof typeof HEADS
  readonly colour: string
  readonly eyes: keyof typeof eyes
  readonly mouth: keyof typeof mouths
  /**
   * Left out rather than set to false when a face has none.
   */
  readonly cheeks?: true
  /** How far the face lies beside the middle; only these heads are dark at their lower edge. */
  readonly beside?: readonly [right: number, down: number]
}

/**
 * Rows must keep their order: the catalog numbers them by position and picks one for a seed by
 * index.
 */
const MOODS: readonly Mood[] = [
  {
    ground: '#0369A1',
    head: 'wide',
    colour: '#FCD34D',
    eyes: 'large',
    mouth: 'smile',
    beside: [0.41, -0.41],
  },
  {
    ground: '#A21CAF',
    head: 'tall',
    colour: '#7DD3FC',
    eyes: 'mischievous',
    mouth: 'smile',
    cheeks: true,
    beside: [-0.41, 0.41],
  },
  {
    ground: '#BE123C',
    head: 'pebble',
    colour: '#F0ABFC',
    eyes: 'large',
    mouth: 'grin',
    beside: [0.64, -0.69],
  },
  {
    ground: '#C2410C',
    head: 'tall',
    colour: '#F0ABFC',
    eyes: 'plain',
    mouth: 'smile',
    cheeks: true,
    beside: [-0.2, -0.5],
  },
  { ground: '#BE123C', head: 'tall', colour: '#C4B5FD', eyes: 'heavy', mouth: 'twoTeeth' },
  {
    ground: '#1D4ED8',
    head: 'circle',
    colour: '#BEF264',
    eyes: 'halfShut',
    mouth: 'laugh',
    cheeks: true,
  },
  {
    ground: '#1D4ED8',
    head: 'square',
    colour: '#FDA4AF',
    eyes: 'heavy',
    mouth: 'frown',
    cheeks: true,
  },
  {
    ground: '#BE123C',
    head: 'wide',
    colour: '#FCD34D',
    eyes: 'heavy',
    mouth: 'smile',
    cheeks: true,
  },
  {
    ground: '#BE123C',
    head: 'square',
    colour: '#FCD34D',
    eyes: 'lookingDown',
    mouth: 'flat',
    cheeks: true,
  },
  { ground: '#1D4ED8', head: 'square', colour: '#A5B4FC', eyes: 'halfShut', mouth: 'twoTeeth' },
  { ground: '#0369A1', head: 'wide', colour: '#FDBA74', eyes: 'unequal', mouth: 'halfSmile' },
  { ground: '#BE123C', head: 'pebble', colour: '#FDBA74', eyes: 'squeezed', mouth: 'flat' },
]

/**
 * The head's shadow, the head, its rims, the cheeks, the eyes and the mouth are stacked in this
 * order. The eyes follow both numbers of beside, the mouth only the first, and the cheeks stay in
 * place. With [0.41, -0.41] the left eye moves from 28.7, 36.08 to 29.11, 35.67, while the mouth
 * keeps its height.
 */
function marksOf({ head, colour, eyes: look, mouth, cheeks, beside }: Mood): Mark[] {
  const figure = HEADS[head]()
  // The default only stops the shift. The dark rim depends on whether beside is present, so
  // writing [0, 0] in a row would still add it.
  const [right, down] = beside ?? [0, 0]
  return [
    fill(moved(figure, 2.46, 2.87), INK, 0.15),
    fill(figure, colour),
    within(figure, [
      rim(figure, 2.46, 2.87, 'white', 0.16),
      ...(beside ? [rim(figure, -2.46, -2.87, INK, 0.1)] : []),
    ]),
    ...(cheeks ? [disc(23.37, 43.46, 3.69), disc(58.63, 43.46, 3.69)] : []).map((spot) =>
      fill(spot, 'white', 0.3),
    ),
    ...eyes[look]().map((mark) => shifted(mark, right, down)),
    ...mouths[mouth]().map((mark) => shifted(mark, right, 0)),
  ]
}

/** Faces, each in a mood of its own. */
export const MOOD_ART: readonly Drawing[] = MOODS.map(
  (mood) => (suffix) => picture(suffix, mood.ground, marksOf(mood)),
)
