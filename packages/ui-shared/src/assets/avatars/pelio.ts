/*
 * Builds the heads of twelve people as functions that take an id suffix and return an SVG
 * document. Each entry of PEOPLE names its shapes by their keys in the tables of brows, mouths and
 * hairs, and the exported list turns each entry into a drawing. The tables hold functions, so no
 * path is worked out until a drawing is called. Marks go on from back to front: head, ears and
 * eyes, stubble, brows with mouth, and hair over them all. Shapes of one colour are joined as
 * strings into one path, which works because each starts with an absolute M.
 */
import { brush, disc, fitted, lumps, outline, type Point, smooth } from './outlines.ts'
import { type Drawing, fill, picture } from './picture.ts'

/**
 * A smooth curve can bulge a little past its outermost points. The box holds the extreme
 * coordinates of the list, so fitting brings the head back to 8.8 to 73.5 across and 10.5 to 68.8
 * down. If an outer point moves, the box has to follow.
 */
const HEAD = () =>
  fitted(
    smooth(
      '41.7,10.5 56,14.5 64.5,25 66.4,34.4 70.6,34 73.5,39.4 71,45.4 65.6,46.6 62.4,57 54.5,66 43.1,68.8 30.5,66.4 21.4,57.6 17.6,47.4 11.8,46.6 8.8,40.8 11.8,35.2 16.4,35.4 18.2,25.4 27,14.8',
    ),
    { left: 8.8, top: 10.5, right: 73.5, bottom: 68.8 },
  )

/** As thick as those of the brush, and straight. */
function stroke([x, y]: Point, [toX, toY]: Point): string {
  // Half of the default width of brush, 2.1, so both must change together.
  const radius = 1.05
  // The two ends must differ, since a length of zero would put NaN into the path.
  const length = Math.hypot(toX - x, toY - y)
  // The direction of the line, scaled to the radius. Turned by a quarter, to (down, -right), it
  // leads from the middle of the line to its edge: from 35.4,50.4 to 49,50.4 it is (1.05, 0), and
  // the outline starts at 35.4,49.35.
  const [right, down] = [((toX - x) / length) * radius, ((toY - y) / length) * radius]
  const end = `a${radius} ${radius} 0 0 1`
  return outline(
    `M${x + down} ${y - right}L${toX + down} ${toY - right}${end} ${-2 * down} ${2 * right}` +
      `L${x - down} ${y + right}${end} ${2 * down} ${-2 * right}Z`,
  )
}

/** The curls in the ears and the two eyes, which may lean a little. */
const earsAndEyes = (lean = 0) =>
  [
    brush('12.8,40.4 12.2,36.6 16,36.4 17,39.6'),
    brush('65.1,39.6 66.2,36.4 70.2,36.6 69.8,40.4'),
    stroke([32.5 + lean, 37.4], [32.5 - lean, 42]),
    stroke([51.4 - lean, 37.1], [51.4 + lean, 41.7]),
  ].join('')

/**
 * Each row holds a start and an end. The first is about 1.65 long, less than it is thick, so its
 * round ends make it a stub of about 3.75 by 2.1.
 */
const STUBBLE = () =>
  (
    [
      [24.4, 50.2, 24.8, 51.8],
      [27.6, 56, 28.4, 57.4],
      [33.2, 60.2, 34.2, 61.4],
      [39.6, 62.2, 40, 63.8],
      [46, 62.2, 45.6, 63.8],
      [52.4, 60.2, 51.4, 61.4],
      [57.2, 56, 56.4, 57.4],
      [60, 50.2, 59.6, 51.8],
    ] as const
  )
    .map(([x, y, toX, toY]) => stroke([x, y], [toX, toY]))
    .join('')

const brows = {
  frowning: () => stroke([26.6, 29], [37, 32.6]) + stroke([57.3, 28.7], [46.9, 32.3]),
  worried: () => stroke([26.2, 32.6], [36, 28.8]) + stroke([57.6, 32.3], [47.8, 28.5]),
  // The two inner points only pull at the curve: with ends at 32 and pulls at 28.2, the middle of
  // a brow rises to about 29.15.
  raised: () =>
    [32, 51.6].map((x) => brush(`${x - 5},32 ${x - 3},28.2 ${x + 3},28.2 ${x + 5},32`)).join(''),
}

const mouths = {
  downturned: () => brush('34.4,52 36,44.4 48,44.4 49.6,52'),
  flatDownturned: () => brush('37,51 39.6,48.8 44.6,48.8 47.2,51'),
  straight: () => stroke([35.4, 50.4], [49, 50.4]),
  // Two strokes that share the point 42,48.4. Both run from left to right, so their outlines wind
  // the same way and the overlap of their round ends stays filled.
  omega: () =>
    brush('34.6,47.6 34.4,53.6 42,53.6 42,48.4') + brush('42,48.4 42,53.6 49.6,53.6 49.4,47.6'),
  smile: () => brush('33.6,47.6 37,53.8 47,53.8 50.4,47.6'),
  laugh: () =>
    outline(
      'M33 46.6C38 47.8 46 47.8 51 46.6C51.4 51.4 47 53.4 42 53.4C37 53.4 32.6 51.4 33 46.6Z',
    ),
  surprised: () => disc(42, 50, 3),
  smirk: () => brush('36,51 41,52 47,51.4 50,47'),
}

/**
 * Shared by three of the hairs below, so a change here shows in each of them.
 */
const CAP =
  'M14.8 36.4C11.6 17 25 6.4 41.7 6.4C58.6 6.4 72 17 68.8 35.6C66.4 29.4 52 27 42 16.4C32 27 17.4 30 14.8 36.4Z'

const hairs = {
  bob: () =>
    outline(
      'M21.6 27.4V46C21.6 51 23 55 26.4 58.4C20 62 10.4 61 7.8 55.4C6.8 50 8.7 44 9 37C9.9 16 22 4.6 42 4.6C62 4.6 74.1 16 75 37C75.3 44 77.2 50 76.2 55.4C73.6 61 64 62 57.6 58.4C61 55 62.4 51 62.4 46V27.4L54.6 26.6L52.8 20.4L51 26.6H37.4L35.2 18.6L33 26.6Z',
    ),
  // The points run clockwise, over the head and back along the hairline, because lumps bulge to
  // the outside only in that order.
  tightCurls: () =>
    lumps(
      '15,32 12.6,23.6 16.4,15.4 23.6,9.4 32.6,6 42,5 51.4,6 60.2,9.4 67.2,15.4 70.8,23.6 68.4,32 62.6,25.4 55.6,22.4 48.6,21 41.6,20.6 34.6,21 27.6,22.4 20.8,25.4',
    ),
  cloud: () =>
    fitted(
      lumps(
        '14,64 7,54 5,41 7,28 14,16.6 26,8.6 40,5.6 54,8.6 66,16.6 73,28 75,41 73,54 66,64 63.6,52 64.6,41.4 63.4,31 55.4,22.6 46.4,19.8 36.8,19.8 27.6,22.6 19.6,31 18.4,41.4 19.4,52',
      ),
      { left: 3.9, top: 2.6, right: 76.6, bottom: 66 },
    ),
  cap: () => outline(CAP),
  spikes: () =>
    outline(
      'M15 35C12.6 30 11.6 25 12 19.6L18.6 21.4L17.6 9.6L26.6 14.6L29.6 3.4L37.6 10.6L44.6 1.8L49.6 10.6L59 4.4L58.6 14.8L68.6 11.4L65.6 21.6L72 21C72 26 70.8 30.6 68.6 35C66.6 30 64 26.6 60 24.4L53 26.4L47.6 21.6L41 26L35.4 21.4L29 26.4L23 23.6C19 26.4 16.6 30 15 35Z',
    ),
  buns: () => outline(CAP) + disc(17.4, 13, 9.2) + disc(66, 13, 9.2),
  curtains: () =>
    outline(
      'M42 5.4C64 5.4 74 18 74.4 38C74.6 50 76.6 60 79 70C72 73.6 65 73 60.6 69C65 57 66.4 38 59 29.6C53 24.6 45.4 21.6 42 13.4C38.6 21.6 30.6 24.6 24.6 29.6C17.4 38 18.6 57 23 69C18.6 73 11.4 73.6 4.6 70C7 60 9 50 9.2 38C9.6 18 20 5.4 42 5.4Z',
    ),
  // A higher roundness means a larger radius and flatter lumps: they stand out by about 0.25 of
  // the distance between two points, against 0.31 at the default.
  beard: () =>
    lumps(
      '16.6,47 24.6,51.4 33,56.4 42,57.6 51,56.4 59,51.4 66.4,47 66,57 60.4,66.4 52,73 42,75.6 31.4,73 22.6,66.4 17,57',
      0.62,
    ),
  quiff: () =>
    outline(
      'M15.4 35C12.4 29 12.4 22 16 17C13.6 9 24 3.4 35 4.6C46 1 62 1.6 67.6 9.4C71.6 15 71.4 26.6 68.6 35C66 29.4 64.6 25.6 63.4 21.6C52 26 35 26.4 23.4 20.6C20.4 25 17.6 29.6 15.4 35Z',
    ),
  topKnot: () =>
    disc(41.8, 9, 7.4) +
    outline(
      'M15 35C12.4 20 25.4 11 41.8 11C58.4 11 71.4 20 68.6 35C66 25.6 55 20.6 41.8 20.6C28.6 20.6 17.6 25.6 15 35Z',
    ),
  // The radii shrink from 6.6 to 4.8 down each plait. Neighbours still overlap, as the last two
  // lie 7.8 apart and their radii add up to 10.2.
  plaits: () =>
    outline(CAP) +
    [13.4, 69.8]
      .map((x) => [39, 47.6, 55.8, 63.6].map((y, index) => disc(x, y, 6.6 - index * 0.6)).join(''))
      .join(''),
}

interface Person {
  readonly ground: string
  readonly skin: string
  readonly hair: readonly [kind: keyof typeof hairs, colour: string]
  readonly brows?: keyof typeof brows
  readonly mouth: keyof typeof mouths
  readonly stubble?: true
  /**
   * Shifts the ends of each eye in opposite directions. At 0.3 the tops stand at 32.8 and 51.1 and
   * the feet at 32.2 and 51.7, so the eyes tilt towards each other at the top.
   */
  readonly lean?: number
}

const GREEN = '#29E051'
const PINK = '#FFA6E6'
const BLUE = '#619EFF'
const YELLOW = '#FFF500'
const BROWN = '#C26450'
const PALE = '#FFD6C0'

/**
 * The order is that of the exported drawings, so inserting or moving an entry changes which index
 * gives which head.
 */
const PEOPLE: readonly Person[] = [
  { ground: GREEN, skin: BROWN, hair: ['bob', YELLOW], brows: 'frowning', mouth: 'downturned' },
  {
    ground: GREEN,
    skin: PALE,
    hair: ['tightCurls', 'black'],
    brows: 'frowning',
    mouth: 'downturned',
    stubble: true,
  },
  {
    ground: GREEN,
    skin: BROWN,
    hair: ['cloud', 'white'],
    brows: 'worried',
    mouth: 'flatDownturned',
  },
  { ground: PINK, skin: BROWN, hair: ['cap', 'black'], mouth: 'straight' },
  { ground: BLUE, skin: BROWN, hair: ['cap', 'black'], mouth: 'omega', lean: 0.3 },
  { ground: YELLOW, skin: PALE, hair: ['spikes', '#FF5C38'], brows: 'frowning', mouth: 'smirk' },
  { ground: PINK, skin: PALE, hair: ['buns', 'black'], brows: 'raised', mouth: 'smile' },
  { ground: BLUE, skin: PALE, hair: ['curtains', YELLOW], mouth: 'surprised' },
  { ground: YELLOW, skin: BROWN, hair: ['beard', 'white'], brows: 'raised', mouth: 'straight' },
  { ground: GREEN, skin: PALE, hair: ['quiff', '#7A4DFF'], brows: 'raised', mouth: 'laugh' },
  { ground: BLUE, skin: BROWN, hair: ['topKnot', 'black'], brows: 'worried', mouth: 'smile' },
  { ground: PINK, skin: BROWN, hair: ['plaits', '#FF5C38'], mouth: 'laugh' },
]

/** Heads of people, drawn flat and with a thick brush. */
export const PELIO_ART: readonly Drawing[] = PEOPLE.map(
  ({ ground, skin, hair: [hair, colour], brows: brow, mouth, stubble, lean }) =>
    (suffix) =>
      picture(suffix, ground, [
        fill(HEAD(), skin),
        fill(earsAndEyes(lean), 'black'),
        ...(stubble ? [fill(STUBBLE(), 'black')] : []),
        fill((brow ? brows[brow]() : '') + mouths[mouth](), 'black'),
        fill(hairs[hair](), colour),
      ]),
)
