/*
 * Builds twelve clay creatures from a table that names a body, optional parts behind and on it,
 * and the eyes and mouth with their heights. A body's outline is fitted to its box and snapped to
 * a grid, then the marks are stacked from the back to the face. Bodies differ in where a face
 * fits, so the functions for eyes and mouths take a height from the row instead of sharing a fixed
 * one. Each exported drawing does this work when it is called with its suffix.
 */
import svgpath from 'svgpath'
import {
  type Box,
  bar,
  both,
  bowl,
  disc,
  fitted,
  moved,
  outline,
  oval,
  sagging,
  smooth,
  wave,
} from './outlines.ts'
import { type Drawing, fill, line, type Mark, picture, rim, within } from './picture.ts'

const DARK = '#44403C'
const TONGUE = '#C96F5E'

/** Clay is drawn in thousandths of the side, so that every point lies on one grid. */
const GRID = 0.082

/**
 * Fits the outline to its box, then snaps it: dividing by GRID turns 82 into 1000, rounding leaves
 * whole steps, and scaling back restores the size. A top of 25.4 becomes 309.76, then 310, then
 * 25.42. Whole steps of 0.082 need no more than three decimals, so the last rounding only drops
 * the noise of floating point.
 */
function modelled({ shape, box }: Body): string {
  return svgpath(fitted(shape(), box))
    .scale(1 / GRID)
    .round(0)
    .scale(GRID)
    .round(3)
    .toString()
}

/**
 * The box decides the final place and size, so the numbers in the shape matter only in relation to
 * each other. The shadow is not derived from the box and has to be adjusted by hand when the box
 * changes.
 */
interface Body {
  readonly shape: () => string
  readonly box: Box
  /** The ground shadow's middle and half its width. */
  readonly shadow: readonly [x: number, half: number]
}

/**
 * The check against Body leaves the keys as literal names, which is what lets a creature's body be
 * limited to them.
 */
const BODIES = {
  bell: {
    shape: () =>
      smooth(
        '41,25 51,28 56.5,37 59,50 63,64 64,71 58,75.6 41,76.5 24,75.6 18,71 19,64 23,50 25.5,37 31,28',
      ),
    box: { left: 17.22, top: 25.4, right: 64.37, bottom: 76.49 },
    shadow: [41, 25.42],
  },
  drop: {
    shape: () =>
      smooth(
        '43,19.4 46,21.6 48,28 56,38 63,51 62.4,65 54,74.4 41.5,76.4 28.6,74.4 20,65 19.4,51 27,38 37,28.5 40,21.6',
      ),
    box: { left: 18.89, top: 19.44, right: 63.55, bottom: 76.42 },
    shadow: [41.82, 23.78],
  },
  heap: {
    shape: () =>
      outline(
        'M20 76.5A7.4 7.4 0 0 1 14 66A7.4 7.4 0 0 1 13.5 53A7.4 7.4 0 0 1 18 41A7.4 7.4 0 0 1 26 32A7.4 7.4 0 0 1 35.4 31L44 32A7.4 7.4 0 0 1 54 34.5A7.4 7.4 0 0 1 61.5 44.5A7.4 7.4 0 0 1 65 56A7.4 7.4 0 0 1 64 67.5A7.4 7.4 0 0 1 58.5 76.5Z',
      ),
    box: { left: 12.3, top: 23.27, right: 66.05, bottom: 76.49 },
    shadow: [41, 27.06],
  },
  pillar: {
    shape: () =>
      smooth(
        '41,19.6 51.6,22.4 57.4,31 56.8,43 58.2,55 57.4,69 52.6,75.4 41,76.4 29.4,75.4 24.6,69 23.8,56 25.2,44 24,31 30.4,22.4',
      ),
    box: { left: 23.37, top: 19.66, right: 58.28, bottom: 76.36 },
    shadow: [41, 20.5],
  },
  egg: {
    shape: () =>
      outline(
        'M41 21.85C50.6 21.85 62.13 39 62.13 55C62.13 69 53 76.36 41 76.36C29 76.36 19.87 69 19.87 55C19.87 39 31.4 21.85 41 21.85Z',
      ),
    box: { left: 19.87, top: 21.85, right: 62.13, bottom: 76.36 },
    shadow: [41, 21.32],
  },
  dome: {
    shape: () =>
      smooth(
        '41,31.7 56,35.4 66.4,47 68.9,59 65,71 54,75.8 41,76.5 28,75.8 17,71 13.1,59 15.6,47 26,35.4',
      ),
    box: { left: 13.1, top: 31.69, right: 68.9, bottom: 76.49 },
    shadow: [41.82, 27.06],
  },
  tufted: {
    shape: () =>
      outline(
        'M41 76.4C27 76.4 18.7 69 18.7 56C18.7 44.5 25 37 36.8 33.8A4.3 4.3 0 1 1 35.8 26A5.6 5.6 0 1 1 46.2 26A4.3 4.3 0 1 1 45.2 33.8C57 37 63.4 44.5 63.4 56C63.4 69 55 76.4 41 76.4Z',
      ),
    box: { left: 18.7, top: 19.23, right: 63.42, bottom: 76.42 },
    shadow: [41.82, 23.78],
  },
  loaf: {
    shape: () =>
      smooth(
        '41,32.4 58,33.8 69,39.4 72.4,52 71.6,67 65,75 41,76.5 17,75 11,67 10.2,52 13.4,39.4 24,33.8',
      ),
    box: { left: 10.04, top: 32.39, right: 72.71, bottom: 76.55 },
    shadow: [41.82, 29.52],
  },
} as const satisfies Record<string, Body>

/** What stands behind a head, which hides its lower end. */
const balls = (down: number, colour: string) => () => [
  fill(
    disc(32.8, 19.27 + down, 3.116) +
      disc(41, 15.99 + down, 3.608) +
      disc(49.2, 19.27 + down, 3.116),
    colour,
  ),
]
/**
 * The dark disc is the ball's shadow, 0.41 to the right and 0.656 lower, so it has to be painted
 * first.
 */
const bobble = () => [
  fill(disc(39.77, 26.076, 4.1), DARK, 0.15),
  fill(disc(39.36, 25.42, 4.1), '#86A5C3'),
]
/**
 * The shape is drawn around zero and then moved, so x is the middle of the stalk.
 */
const stalk = (x: number, colour: string) => () => {
  const shape = moved(
    outline(
      'M-3.485 35.26V28.7C-3.485 25.42 -4.305 24.6 -4.305 19.68C-4.305 16.4 -2.46 14.35 0 14.35C2.46 14.35 4.305 16.4 4.305 19.68C4.305 24.6 3.485 25.42 3.485 28.7V35.26Z',
    ),
    x,
    0,
  )
  // The same shape is painted again in faint DARK. The creatures that use a stalk give it their
  // own colour, and without this layer it would merge with the body.
  return [fill(shape, colour), fill(shape, DARK, 0.15)]
}
/**
 * The curve peaks at 19.68, above the egg's top at 21.85, while both feet end at 34.44 behind the
 * egg.
 */
const arch = () => [
  line('M34.44 34.44V27.06C34.44 17.22 47.56 17.22 47.56 27.06V34.44', 3.28, '#CF9F52', {}),
]
const ears = () => [
  fill(
    both(
      outline(
        'M29.52 41.82V35.26C25.42 31.16 25.42 18.86 31.16 18.86C36.08 18.86 35.26 27.06 35.26 35.26V41.82Z',
      ),
      41.82,
    ),
    '#A8B37E',
  ),
]

interface Eye {
  readonly x: number
  readonly y: number
  readonly radius: number
  readonly pupil: number
  /** Where the pupil lies below the middle of the white. */
  readonly down: number
  /** The light in a pupil: its size, and where it lies to the left and above. */
  readonly light?: readonly [radius: number, left: number, up: number]
}

/**
 * Shadow, white, pupil and light are painted in that order. The light is measured from the pupil,
 * not from the eye: at a height of 41.164 the large left pupil lies at 43.46 and its light at
 * 42.312. Nothing cuts off a pupil at the edge of the white, so its radius plus its distance from
 * the middle must stay below the eye's radius. The left eye of lookingDown comes close, with 5.822
 * of 5.986.
 */
const drawEye = ({ x, y, radius, pupil, down, light }: Eye): Mark[] => [
  fill(disc(x + 0.41, y + 0.82, radius), DARK, 0.15),
  fill(disc(x, y, radius), 'white'),
  fill(disc(x, y + down, pupil), DARK),
  ...(light ? [fill(disc(x - light[1], y + down - light[2], light[0]), 'white', 0.7)] : []),
]

/** The left one is larger and a little lower. */
const twoEyes =
  (rise: number, left: Omit<Eye, 'x' | 'y'>, right: Omit<Eye, 'x' | 'y'>) =>
  (y: number): Mark[] => [
    ...drawEye({ ...left, x: 31.98, y }),
    ...drawEye({ ...right, x: 50.02, y: y - rise }),
  ]

/**
 * Each entry is a function of the height at which the eyes lie. A positive down lowers the pupils,
 * a negative one raises them.
 */
const eyes = {
  large: twoEyes(
    0.328,
    { radius: 6.888, pupil: 2.87, down: 2.296, light: [0.656, 0.984, 1.148] },
    { radius: 6.396, pupil: 2.706, down: 2.132, light: [0.656, 0.984, 1.066] },
  ),
  lookingDown: twoEyes(
    0.246,
    { radius: 5.986, pupil: 2.378, down: 3.444 },
    { radius: 5.33, pupil: 2.132, down: 3.116 },
  ),
  lookingUp: twoEyes(
    0.246,
    { radius: 5.986, pupil: 2.46, down: -2.46 },
    { radius: 5.33, pupil: 2.214, down: -2.214 },
  ),
  dots: twoEyes(
    0.246,
    { radius: 6.56, pupil: 1.312, down: 1.23 },
    { radius: 6.068, pupil: 1.23, down: 1.148 },
  ),
  single: (y: number) =>
    drawEye({ x: 41, y, radius: 7.216, pupil: 3.034, down: 2.378, light: [0.738, 1.066, 1.23] }),
  // The outer two lie 11.07 from the middle one, which is larger and 2.05 higher.
  triple: (y: number) => [
    ...drawEye({ x: 29.93, y, radius: 3.772, pupil: 1.558, down: 1.23 }),
    ...drawEye({ x: 41, y: y - 2.05, radius: 4.428, pupil: 1.886, down: 1.476 }),
    ...drawEye({ x: 52.07, y, radius: 3.772, pupil: 1.558, down: 1.23 }),
  ],
  // Here the height is that of the arcs' ends. They rise from it by their radius, so a height of
  // 45.1 puts their tops at 40.508.
  closed: (y: number) => [
    line(
      [31.98, 50.02].map((x) => outline(`M${x - 4.592} ${y}a4.592 4.592 0 0 1 9.184 0`)).join(''),
      1.968,
      DARK,
      {},
    ),
  ],
}

const lips = (data: string, width: number) => line(data, width, DARK, {})

/**
 * The height means something different from mouth to mouth: the middle for surprised, the upper
 * edge for fangs and grin, the lower points for zigzag. A row's number therefore can't be carried
 * over unchecked when its mouth is swapped.
 */
const mouths = {
  wavy: (y: number) => [lips(moved(wave(0, y, 5.193, 2.09, 3), 41.41, 0), 1.804)],
  // Two half circles hang side by side. The gap of 0.246 between them disappears under the stroke,
  // which is 1.968 wide.
  cat: (y: number) => [
    lips(
      outline(`M34.03 ${y}a3.526 3.526 0 0 0 7.052 0M41.328 ${y}a3.526 3.526 0 0 0 7.052 0`),
      1.968,
    ),
  ],
  surprised: (y: number) => [fill(oval(41, y, 3.116, 3.608), DARK)],
  // Each triangle is 4.428 wide and starts where the one before it ends, so the three form a
  // single row with their points down.
  fangs: (y: number) => [
    fill(
      [34.44, 38.868, 43.296].map((x) => outline(`M${x} ${y}h4.428l-2.214 4.264Z`)).join(''),
      DARK,
    ),
  ],
  frown: (y: number) => [lips(sagging(41, y, 13.94, -2.83), 2.05)],
  smallFrown: (y: number) => [lips(sagging(41, y, 5.74, -1.35), 1.968)],
  // The teeth end at 40.754 and start again at 41.246, which leaves a dark gap of 0.492 around the
  // middle at 41.
  grin: (y: number) => [
    fill(bar(34.44, y, 13.12, 5.248, 2.624), DARK),
    fill(
      [38.212, 41.246]
        .map((x) => outline(`M${x} ${y}h2.542v1.64a1.271 1.271 0 0 1 -2.542 0Z`))
        .join(''),
      'white',
    ),
  ],
  // Five strokes of 2.788 span 13.94, from 34.03 to 47.97. The odd number makes the line start low
  // and end high.
  zigzag: (y: number) => [
    line(
      outline(`M34.03 ${y}l2.788 -2.46l2.788 2.46l2.788 -2.46l2.788 2.46l2.788 -2.46`),
      1.804,
      DARK,
    ),
  ],
  laughing: (y: number) => [
    fill(bowl(41, y, 6.97), DARK),
    fill(outline(`M38.13 ${y + 3.69}h5.74v0.82a2.87 2.87 0 0 1 -5.74 0Z`), TONGUE),
  ],
}

/**
 * Three nested arches around 41, at fixed heights. They fit the belly of the bell and don't follow
 * a body that is placed elsewhere.
 */
const THUMBPRINT = outline(
  'M38.294 66.42C38.294 63.87 43.706 63.87 43.706 66.42M35.834 67.896C35.834 62.83 46.166 62.83 46.166 67.896M33.456 69.29C33.456 62.05 48.544 62.05 48.544 69.29',
)

interface Creature {
  readonly ground: string
  readonly colour: string
  readonly body: keyof typeof BODIES
  /**
   * A function, unlike the marks below, which are finished values made once when the module loads.
   */
  readonly behind?: () => Mark[]
  /**
   * These are painted over the figure without being cut to it, so they have to fit inside the body
   * by themselves.
   */
  readonly marks?: readonly Mark[]
  readonly eyes: readonly [kind: keyof typeof eyes, height: number]
  readonly mouth: readonly [kind: keyof typeof mouths, height: number]
}

/**
 * The position of a row gives its number in the catalog and decides which seeds get it, so rows
 * must keep their places. The sixth, for example, is clay-06.
 */
const CREATURES: readonly Creature[] = [
  {
    ground: '#E2ECF4',
    colour: '#83B0A4',
    body: 'bell',
    marks: [line(THUMBPRINT, 1.558, DARK, { 'stroke-opacity': 0.16 })],
    eyes: ['large', 41.164],
    mouth: ['wavy', 53.71],
  },
  {
    ground: '#F4E8D4',
    colour: '#8BA06B',
    body: 'drop',
    eyes: ['large', 42.804],
    mouth: ['cat', 53.3],
  },
  {
    ground: '#F8F1E5',
    colour: '#86A5C3',
    body: 'pillar',
    behind: balls(0, '#B3A696'),
    eyes: ['large', 35.424],
    mouth: ['surprised', 47.56],
  },
  {
    ground: '#F9ECC9',
    colour: '#C4795C',
    body: 'heap',
    behind: bobble,
    eyes: ['single', 43.46],
    mouth: ['cat', 54.12],
  },
  {
    ground: '#F8F1E5',
    colour: '#CF9F52',
    body: 'drop',
    eyes: ['lookingDown', 42.64],
    mouth: ['fangs', 52.808],
  },
  {
    ground: '#E9E7F4',
    colour: '#D99277',
    body: 'bell',
    behind: stalk(41.205, '#D99277'),
    eyes: ['dots', 41],
    mouth: ['frown', 55.35],
  },
  {
    ground: '#E9E7F4',
    colour: '#CF9F52',
    body: 'bell',
    behind: balls(5.33, '#86A5C3'),
    eyes: ['lookingDown', 41],
    mouth: ['grin', 50.676],
  },
  {
    ground: '#F8F1E5',
    colour: '#83B0A4',
    body: 'egg',
    behind: arch,
    eyes: ['lookingDown', 40.18],
    mouth: ['zigzag', 53.71],
  },
  {
    ground: '#F8F1E5',
    colour: '#AB8BBD',
    body: 'heap',
    behind: stalk(39.565, '#AB8BBD'),
    eyes: ['closed', 45.1],
    mouth: ['laughing', 52.316],
  },
  {
    ground: '#E9E7F4',
    colour: '#A8B37E',
    body: 'dome',
    eyes: ['dots', 44.28],
    mouth: ['fangs', 54.448],
  },
  {
    ground: '#E2ECF4',
    colour: '#83B0A4',
    body: 'tufted',
    eyes: ['lookingUp', 45.1],
    mouth: ['smallFrown', 58.22],
  },
  {
    ground: '#F8F1E5',
    colour: '#A8B37E',
    body: 'loaf',
    behind: ears,
    eyes: ['triple', 47.15],
    mouth: ['laughing', 54.776],
  },
]

/**
 * Parts behind come first so that the body covers their lower ends. The ground shadow is centred
 * at 76.096, near the foot of the bodies, and is painted before the figure, so that only what
 * sticks out below and beside it remains visible. Marks and face follow on top.
 */
function marksOf({ colour, body, behind, marks = [], eyes: eye, mouth }: Creature): Mark[] {
  const { shadow } = BODIES[body]
  const figure = modelled(BODIES[body])
  return [
    ...(behind?.() ?? []),
    fill(oval(shadow[0], 76.096, shadow[1], 2.624), DARK, 0.13),
    fill(figure, colour),
    within(figure, [rim(figure, 2.296, 2.624, 'white', 0.2)]),
    ...marks,
    ...eyes[eye[0]](eye[1]),
    ...mouths[mouth[0]](mouth[1]),
  ]
}

/** Creatures of soft clay, which stand on a pale ground. */
export const CLAY_ART: readonly Drawing[] = CREATURES.map(
  (creature) => (suffix) => picture(suffix, creature.ground, marksOf(creature)),
)
