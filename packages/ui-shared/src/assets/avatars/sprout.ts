/*
 * Draws potted plants with faces as functions that take an id suffix and return an SVG document.
 * Each entry of SPROUTS names a pot, a plant, eyes and a mouth by their keys in four tables, and
 * marksOf calls the chosen functions and lays their marks from back to front. The plant comes
 * first, so that the pot hides its foot, and the face goes on the pot last. Small helpers build
 * leaves, stems and shaded parts. Nearly everything is placed about the upright line x = 41, the
 * middle of the canvas, which is also where mirroring happens by default.
 */
import {
  bar,
  both,
  bowl,
  disc,
  level,
  moved,
  outline,
  oval,
  type Point,
  sagging,
  turned,
} from './outlines.ts'
import { type Drawing, fill, INK, line, type Mark, picture, rim, within } from './picture.ts'

/**
 * All pots share a rim at y 50.84 and end at 86.92, below the canvas edge at 82. Stems that end at
 * 59.04 are therefore covered, and the faces can keep fixed places whatever the pot.
 */
const POTS = {
  // Used without outline, so it has to be written in absolute steps: the mask region is measured
  // by boxOf, which takes the numbers as they stand.
  flowerPot: () => 'M16.4 50.84H65.6L59.04 86.92H22.96Z',
  jar: () =>
    outline(
      'M27.88 50.84H54.12C56 50.84 57.4 51.4 57.4 52.48C59.74 62 59.74 72 56.58 82C55.4 85.6 52.4 86.92 48.38 86.92H33.62C29.6 86.92 26.6 85.6 25.42 82C22.26 72 22.26 62 24.6 52.48C24.6 51.4 26 50.84 27.88 50.84Z',
    ),
  bowl: () =>
    outline('M19.68 50.84H62.32C62.32 74 54 86.92 41 86.92C28 86.92 19.68 74 19.68 50.84Z'),
}

/** A part of a plant that is dark along its lower right edge. */
const shaded = (shape: string, colour: string, [right, down]: Point = [-1.64, -2.05]): Mark[] => [
  fill(shape, colour),
  within(shape, [rim(shape, right, down, INK, 0.12)]),
]

/** A pointed leaf from its foot to its tip. */
function leaf(x: number, y: number, right: number, up: number, width: number): string {
  const length = Math.hypot(right, up)
  // A curve whose two handles both stand this far out reaches three quarters of the distance. Two
  // thirds of the width thus gives half the width on each side, and the leaf is as wide as asked.
  const side = width * (2 / 3)
  const upright = outline(
    `M${x} ${y}c${side} ${-length / 4} ${side} ${-length * 0.6} 0 ${-length}c${-side} ${length * 0.4} ${-side} ${length * 0.75} 0 ${length}Z`,
  )
  // The angle is measured clockwise from straight up, hence right before up. Equal values give 45
  // degrees, and a negative right leans the leaf to the left. The foot is the centre of the turn
  // and stays in place.
  return turned(upright, (Math.atan2(right, up) * 180) / Math.PI, x, y)
}

/** Two leaves that leave a stem on both sides. */
const leaves = (y: number, right: number, up: number, width = 4.1) =>
  both(leaf(41, y, right, up, width))

/**
 * The empty object replaces the default of line, which would add a round join.
 */
const stem = (data: string, colour: string) => line(outline(data), 3.28, colour, {})

/** A leaf of a fan keeps its shade on its own right-hand side. */
function fanned(degrees: number, colour: string): Mark[] {
  const angle = (degrees * Math.PI) / 180
  // The same distances as in the default of shaded, here without their signs.
  const [left, tip] = [1.64, 2.05]
  // The offset of the shade, turned along with the leaf. At 0 degrees it is the usual (-1.64,
  // -2.05); at 50 degrees it becomes about (0.52, -2.57).
  return shaded(turned(leaf(41, 57.4, 0, 29.52, 4.92), degrees, 41, 57.4), colour, [
    tip * Math.sin(angle) - left * Math.cos(angle),
    -tip * Math.cos(angle) - left * Math.sin(angle),
  ])
}

const discs = (...places: readonly (readonly [x: number, y: number, radius: number])[]) =>
  places.map(([x, y, radius]) => disc(x, y, radius)).join('')

const plants = {
  // Later leaves lie over earlier ones, so the order of the angles decides which overlaps which.
  fan: () => [-50, -25, 0, 25, 50].flatMap((degrees) => fanned(degrees, '#2DD4BF')),
  flower: () => [
    stem('M41 59.04V32.8', '#6EE7B9'),
    fill(leaves(47.56, 8.04, 8.04), '#6EE7B9'),
    fill(
      discs(
        [41, 14.76, 5.74],
        [34.03, 19.68, 5.74],
        [47.97, 19.68, 5.74],
        [36.49, 27.47, 5.74],
        [45.51, 27.47, 5.74],
      ),
      '#F0ABFC',
    ),
    fill(disc(41, 21.73, 4.51), 'white'),
  ],
  palm: () => [
    stem(
      'M41 59.04V19.68M41 27.88C36 22 24 22 22.96 32.8M41 27.88C46 22 58 22 59.04 32.8M41 27.88C40 18 31 12 24.6 18.04M41 27.88C42 18 51 12 57.4 18.04',
      '#22C55E',
    ),
  ],
  bush: () => [
    ...shaded(disc(32.8, 42.64, 10.66), '#2DD4BF'),
    ...shaded(disc(49.2, 42.64, 10.66), '#2DD4BF'),
    ...shaded(disc(41, 32.8, 12.3), '#2DD4BF'),
    fill(discs([36.08, 31.16, 1.804], [46.74, 37.72, 1.804], [30.34, 45.92, 1.804]), '#FDBA74'),
  ],
  // Each stem ends inside the bud that is painted over it, about 3.38 from the centre of a disc
  // with a radius of 3.69.
  buds: () => [
    line(
      outline('M37.72 59.04C37.72 48 36 39 31.98 33.62M44.28 59.04C44.28 47 46 37 50.02 30.34'),
      3.28,
      '#34D399',
    ),
    fill(leaves(45.92, 6.89, 6.89), '#34D399'),
    fill(discs([31.16, 30.34, 3.69], [50.84, 27.06, 3.69]), '#FCD34D'),
  ],
  // The arms end inside the body, which spans 31.98 to 50.02 and is painted after them. Its corner
  // is half its width, which makes the top fully round.
  cactus: () => [
    stem('M24.6 34.44V38.54C24.6 44.28 27.06 45.92 34.44 45.92', '#34D399'),
    stem('M57.4 27.88V33.62C57.4 39.36 54.94 41 47.56 41', '#34D399'),
    ...shaded(bar(31.98, 16.4, 18.04, 45, 9.02), '#34D399'),
    fill(discs([37, 26, 0.9], [45, 30, 0.9], [37, 36, 0.9], [45, 42, 0.9]), 'white'),
    fill(discs([37.7, 14.76, 3.28], [44.3, 14.76, 3.28], [41, 12.3, 3.28]), '#FB7185'),
  ],
  tulip: () => [
    stem('M41 59.04V32.8', '#22C55E'),
    fill(both(leaf(38, 58, -11, 23, 5.74)), '#22C55E'),
    ...shaded(
      outline(
        'M41 36.9C33 36.9 28.7 31 29.52 13.94L35.3 20.5L41 11.48L46.7 20.5L52.48 13.94C53.3 31 49 36.9 41 36.9Z',
      ),
      '#FB7185',
    ),
  ],
  mushrooms: () => [
    line('M33.62 59.04V32.8M51.66 59.04V44.28', 3.28, '#F8FAFC', {}),
    ...shaded(
      outline('M18.04 34.44C18.04 23 25 16.4 33.62 16.4C42.2 16.4 49.2 23 49.2 34.44Z'),
      '#FB7185',
    ),
    ...shaded(
      outline('M42.64 45.1C42.64 38.5 46.5 34.44 51.66 34.44C56.8 34.44 60.68 38.5 60.68 45.1Z'),
      '#FB7185',
    ),
    fill(
      discs([28.7, 26.24, 2.46], [38.54, 23.78, 1.804], [39.36, 30.34, 1.64], [51.66, 39.8, 1.64]),
      'white',
    ),
  ],
  // Twelve petals, 30 degrees apart, turn about the point where their feet meet; the disc painted
  // last hides that point.
  sunflower: () => [
    stem('M41 59.04V32.8', '#22C55E'),
    fill(leaves(52.48, 12.3, 6.56), '#22C55E'),
    fill(
      Array.from({ length: 12 }, (_, index) =>
        turned(leaf(41, 24.6, 0, 17.22, 6.15), index * 30, 41, 24.6),
      ).join(''),
      '#FCD34D',
    ),
    fill(disc(41, 24.6, 7.79), '#92400E'),
  ],
  // The heart is turned about its own point, 41,28.7. Shading comes after turning, so the dark
  // edge faces the same way on all four, unlike in the fan.
  clover: () => [
    stem('M41 59.04C41 48 42.5 42 41 32.8', '#34D399'),
    ...[45, 135, 225, 315].flatMap((degrees) =>
      shaded(
        turned(
          outline(
            'M41 28.7C34 23 31.2 19.6 32.4 15.4C33.6 11.2 39 11 41 14.8C43 11 48.4 11.2 49.6 15.4C50.8 19.6 48 23 41 28.7Z',
          ),
          degrees,
          41,
          28.7,
        ),
        '#34D399',
      ),
    ),
  ],
  bamboo: () => [
    ...[30.34, 41, 51.66].flatMap((x, index) => {
      // One entry is needed for each cane. The height is 60 - top, so all canes end at y 60 behind
      // the pot: the middle one starts at 13.12 and is 46.88 long.
      const top = [24.6, 13.12, 31.16][index] as number
      return [
        fill(bar(x - 3.28, top, 6.56, 60 - top, 1.64), '#A3E635'),
        line([10, 20, 30].map((down) => level(x, top + down, 5.74)).join(''), 2.05, '#4D7C0F', {}),
      ]
    }),
    fill(leaf(43.5, 21, 14, 7, 4.92) + leaf(28, 32, -11, 7, 4.92), '#A3E635'),
  ],
  carrot: () => [
    fill(
      [-38, -19, 0, 19, 38]
        .map((degrees) => turned(leaf(41, 46, 0, 33, 7.4), degrees, 41, 46))
        .join(''),
      '#22C55E',
    ),
    ...shaded(
      outline('M27.88 59V48.38C27.88 42.6 33 39.36 41 39.36C49 39.36 54.12 42.6 54.12 48.38V59Z'),
      '#FB923C',
    ),
  ],
}

const LEFT = 31.98
const RIGHT = 50.02
const HEIGHT = 63.14
/**
 * Repeats a shape without mirroring it, which suits eyes that are symmetrical. Slanted brows go
 * through both instead. The two places lie 9.02 to either side of 41.
 */
const pair = (shape: (x: number) => string) => shape(LEFT) + shape(RIGHT)

/**
 * Returns a function, so that the result fits the table, whose entries are called without
 * arguments; hence the second pair of brackets where it is reused. The pupil has to stay below
 * 4.92 or no white is left around it.
 */
const open = (pupil: number) => () => [
  fill(
    pair((x) => disc(x, HEIGHT, 4.92)),
    'white',
  ),
  fill(
    pair((x) => disc(x, HEIGHT, pupil)),
    INK,
  ),
]

const eyes = {
  small: open(2.132),
  large: open(3.526),
  // The negative depth makes the lids arch upwards, from 64.78 at the ends to 61.5 in the middle.
  closed: () => [
    line(
      pair((x) => sagging(x, 64.78, 9.84, -3.28)),
      2.46,
    ),
  ],
  // The inner ends of the brows are the lower ones, at 59.86 against 56.58. For the worried look
  // it is the other way round.
  stern: () => [...open(2.132)(), line(both('M27.06 56.58L36.9 59.86'), 2.46)],
  worried: () => [...open(2.132)(), line(both('M27.06 58.22L34.44 54.94'), 2.46)],
}

const straight = (y = 69.7) => line(level(41, y, 9.84), 2.46)
const smile = () => line(sagging(41, 69.29, 9.84, 1.85), 2.05)

const mouths = {
  straight: () => [straight(70.52)],
  // The tooth starts at the middle of the line, y 69.7, and is painted over its lower half.
  tooth: () => [straight(), fill(bar(38.54, 69.7, 4.92, 4.1, 0.984), 'white')],
  // The smile sags to 71.14 in its middle, so the flat top of the tongue at 70.93 meets it there.
  tongue: () => [smile(), fill(bowl(41, 70.93, 2.87), '#FB7185')],
  smile: () => [smile()],
  frown: () => [line(sagging(41, 72.16, 9.84, -2.46), 2.46)],
  singing: () => [fill(oval(41, 71.34, 2.87, 3.69), INK)],
  laughing: () => [fill(bowl(41, 68.88, 5.74), INK)],
}

interface Sprout {
  readonly ground: string
  readonly pot: keyof typeof POTS
  readonly colour: string
  readonly plant: keyof typeof plants
  readonly eyes: keyof typeof eyes
  readonly mouth: keyof typeof mouths
  readonly cheeks?: true
  readonly zigzag?: true
}

const SPROUTS: readonly Sprout[] = [
  {
    ground: '#0369A1',
    pot: 'flowerPot',
    colour: '#A5B4FC',
    plant: 'fan',
    eyes: 'stern',
    mouth: 'tooth',
  },
  {
    ground: '#A21CAF',
    pot: 'flowerPot',
    colour: '#5EEAD4',
    plant: 'flower',
    eyes: 'stern',
    mouth: 'tooth',
    cheeks: true,
  },
  {
    ground: '#BE123C',
    pot: 'jar',
    colour: '#FCA5A5',
    plant: 'palm',
    eyes: 'stern',
    mouth: 'straight',
  },
  {
    ground: '#C2410C',
    pot: 'bowl',
    colour: '#FCD34D',
    plant: 'bush',
    eyes: 'closed',
    mouth: 'tooth',
  },
  {
    ground: '#BE123C',
    pot: 'bowl',
    colour: '#E2E8F0',
    plant: 'buds',
    eyes: 'large',
    mouth: 'tongue',
    zigzag: true,
  },
  {
    ground: '#4338CA',
    pot: 'flowerPot',
    colour: '#FDBA74',
    plant: 'cactus',
    eyes: 'large',
    mouth: 'smile',
  },
  {
    ground: '#0369A1',
    pot: 'jar',
    colour: '#FCD34D',
    plant: 'tulip',
    eyes: 'closed',
    mouth: 'smile',
    cheeks: true,
  },
  {
    ground: '#1D4ED8',
    pot: 'bowl',
    colour: '#6EE7B9',
    plant: 'mushrooms',
    eyes: 'small',
    mouth: 'singing',
  },
  {
    ground: '#A21CAF',
    pot: 'jar',
    colour: '#7DD3FC',
    plant: 'sunflower',
    eyes: 'large',
    mouth: 'laughing',
  },
  {
    ground: '#4338CA',
    pot: 'bowl',
    colour: '#F0ABFC',
    plant: 'clover',
    eyes: 'worried',
    mouth: 'frown',
  },
  {
    ground: '#C2410C',
    pot: 'jar',
    colour: '#C4B5FD',
    plant: 'bamboo',
    eyes: 'closed',
    mouth: 'singing',
  },
  {
    ground: '#0369A1',
    pot: 'flowerPot',
    colour: '#FDA4AF',
    plant: 'carrot',
    eyes: 'worried',
    mouth: 'tongue',
    cheeks: true,
  },
]

/**
 * The eyes are renamed to look because the plain name would hide the table that is read below.
 */
function marksOf({ pot, colour, plant, eyes: look, mouth, cheeks, zigzag }: Sprout): Mark[] {
  const shape = POTS[pot]()
  // The dark copy of the pot must come before the pot, which leaves only a shadow at its lower
  // right. The white rim is masked by the pot, since the moved copy in it also reaches past the
  // outline.
  return [
    ...plants[plant](),
    fill(moved(shape, 2.46, 2.87), INK, 0.15),
    fill(shape, colour),
    within(shape, [rim(shape, 2.46, 2.87, 'white', 0.16)]),
    ...(cheeks ? [fill(both(disc(27.06, 68.88, 2.46)), 'white', 0.3)] : []),
    ...eyes[look](),
    ...mouths[mouth](),
    ...(zigzag ? [line(ZIGZAG, 2.05, 'white', { 'stroke-linejoin': 'round', opacity: 0.2 })] : []),
  ]
}

/**
 * Stands below marksOf but is read only when a drawing is called, after the module has loaded.
 * Calling marksOf while the module loads, above this line, would throw for an entry with a zigzag.
 */
const ZIGZAG = 'M31.16 76.26L34.44 72.98L37.72 76.26L41 72.98L44.28 76.26L47.56 72.98L50.84 76.26'

/** Plants in pots that have a face. */
export const SPROUT_ART: readonly Drawing[] = SPROUTS.map(
  (sprout) => (suffix) => picture(suffix, sprout.ground, marksOf(sprout)),
)
