/*
 * Builds twelve animal drawings out of named parts. Each row of a table picks a ground colour, a
 * body, an optional crown, skin marks, eyes and a mouth by key, and the part tables hold functions
 * that yield paths or marks for them. One function stacks these marks from back to front, and the
 * exported list wraps each row in a function that takes a suffix, so nothing is assembled until a
 * drawing is asked for. The parts share one coordinate space, 82 wide with its middle at 41, and
 * faces sit at fixed places whatever the body.
 */
import {
  bar,
  both,
  bowl,
  chevron,
  disc,
  level,
  mirrored,
  moved,
  outline,
  oval,
  sagging,
  wave,
} from './outlines.ts'
import {
  type Drawing,
  faint,
  fill,
  INK,
  line,
  type Mark,
  picture,
  rim,
  shifted,
  within,
} from './picture.ts'

/** Light falls from the upper left. */
const SHADOW = [2.46, 2.87] as const

const TONGUE = '#FB7185'

/** They stand on the lower edge, which cuts them off. */
const BODIES = {
  bell: () =>
    outline(
      'M41 19.68C57 19.68 65.6 30 66.6 47C67.4 62 68 78 77.08 86.92H4.92C14 78 14.6 62 15.4 47C16.4 30 25 19.68 41 19.68Z',
    ),
  dome: () => outline('M8.2 86.92V57.4a32.8 32.8 0 0 1 65.6 0V86.92Z'),
  wideDome: () => outline('M6.56 86.92V57.4a34.44 29.52 0 0 1 68.88 0V86.92Z'),
  // With 22.96 on the left and 18.04 at the top, the right edge falls at 59.04.
  pillar: () => block(22.96, 18.04),
  lumpy: () =>
    outline(
      'M11.48 86.92V52.48C11.48 40 13.5 29.5 22 29.5C23.5 20.6 31 19.4 34.6 24.4C37 16.8 45 16.8 47.4 24.4C51 19.4 58.5 20.6 60 29.5C68.5 29.5 70.52 40 70.52 52.48V86.92Z',
    ),
  tapered: () =>
    outline(
      'M21.32 86.92L14.9 31.5C14.3 26 17.2 22.96 22 22.96H61.6C66.4 22.96 69.4 26 68.74 31.5L60.68 86.92Z',
    ),
  leaningRight: () =>
    outline('M63.96 86.92V52.48C63.96 30 60 18 47 18C28 18 17 36 17 56C17 69 20 79 25 86.92Z'),
  // This entry refers to the object it belongs to. That works because it is a function, which runs
  // only after BODIES is complete; a plain value here would be read too early.
  leaningLeft: () => mirrored(BODIES.leaningRight()),
  block: () => block(9.84, 22.96),
}

/** As wide on both sides of the middle, with round corners at the top. */
function block(left: number, top: number): string {
  // The straight part of the top is what remains of 82 after both margins and both corners. For a
  // left margin of 9.84 it is 82 - 19.68 - 13.12 = 49.2, so the right edge lands at 72.16, again
  // 9.84 from the side.
  const across = 82 - 2 * left - 2 * 6.56
  return outline(
    `M${left} 86.92V${top + 6.56}a6.56 6.56 0 0 1 6.56 -6.56h${across}a6.56 6.56 0 0 1 6.56 6.56V86.92Z`,
  )
}

/** What grows on their heads. The body hides its lower end. */
const ears = (top: number) => (colour: string) => [
  fill(both(bar(29.52, top, 6.56, 21.32, 3.28)), colour),
]
/**
 * The tips lie at 1.64 plus the shift, and the feet at 32 plus the shift. A lower body needs a
 * larger shift, but the feet must stay below its top or they would show.
 */
const horns = (down: number) => (colour: string) => [
  fill(
    both(moved(outline('M23.5 32C23 21 25.5 10 21.32 1.64C30.5 5.5 35.5 18 35 32Z'), 0, down)),
    colour,
  ),
]
/**
 * Both stems are subpaths of one line. Each ends at the centre of its ball, so the ball painted
 * afterwards covers the end.
 */
const antennae = (colour: string) => [
  line(outline('M36 22C35.4 15 32.4 10 28.4 6.15M46 22C46.6 15 49.6 10 53.6 6.15'), 3.28, colour),
  fill(both(disc(28.4, 6.15, 3.69)), colour),
]
/**
 * The stem runs down to 28, which is below the top of the bodies that carry it.
 */
const sprout = (colour: string) => [
  line('M41 28V13.5', 2.87, colour),
  fill(both(outline('M41 14.2C34.5 15.4 30.4 11 31.16 4.4C37.6 3.6 42 8 41 14.2Z')), colour),
]

/**
 * The two middles add up to 82, so the eyes lie evenly about 41. Change them together, or the face
 * leans to one side.
 */
const EYES = { left: 30.34, right: 51.66, height: 40.18 }
const pair = (shape: (x: number) => string) => shape(EYES.left) + shape(EYES.right)

/**
 * White comes first and the pupils on top. Each fill holds both eyes in one path.
 */
const round = (pupil: number): Mark[] => [
  fill(
    pair((x) => disc(x, EYES.height, 5.74)),
    'white',
  ),
  fill(
    pair((x) => disc(x, EYES.height, pupil)),
    INK,
  ),
]
/**
 * The lid is painted last, over the flat upper edges of the white and the pupil. It sticks out by
 * 0.82 on either side: a radius of 5.74 gives a line of 13.12.
 */
const lidded = (x: number, y: number, radius: number, pupil: number): Mark[] => [
  fill(bowl(x, y, radius), 'white'),
  fill(bowl(x, y, pupil), INK),
  line(level(x, y, 2 * (radius + 0.82)), 2.46),
]

const eyes = {
  // The brows run downwards to the middle, from 32.8 to 36.9, and are painted over the whites.
  angry: () => [...round(2.46), line('M24.6 32.8L35.26 36.9M57.4 32.8L46.74 36.9', 2.87)],
  wide: () => round(4.1),
  beads: () => [fill(both(disc(36.08, EYES.height, 2.46)), INK)],
  single: () => [fill(disc(41, 38.54, 9.02), 'white'), fill(disc(41, 38.54, 3.69), INK)],
  sleepy: () => [EYES.left, EYES.right].flatMap((x) => lidded(x, EYES.height, 5.74, 2.46)),
  sleepySingle: () => lidded(41, 38.54, 9.02, 2.87),
  squeezed: () => [line(both(chevron(EYES.left, EYES.height, 9.84, 8.2)), 2.87)],
  sad: () => [
    line(
      pair((x) => sagging(x, EYES.height, 11.48, 2.46)),
      2.87,
    ),
  ],
  // A negative depth bends the line upwards instead of down. The extra 2 sets its ends lower,
  // because the arch rises from them.
  glad: () => [
    line(
      pair((x) => sagging(x, EYES.height + 2, 11.48, -4.1)),
      2.87,
    ),
  ],
}

const straight = (y: number, length = 13.12) => line(level(41, y, length), 2.87)
const buckTooth = (y: number) => [straight(y), fill(bar(37.72, y, 6.56, 5.33, 1.23), 'white')]

const mouths = {
  wavy: () => [line(wave(41, 55, 5.74, 2.05, 3), 2.46)],
  buckTooth: () => buckTooth(54.12),
  straight: () => [straight(54.94)],
  tongue: () => [straight(53.3, 11.48), fill(bowl(41, 53.3, 3.28), TONGUE)],
  surprised: () => [fill(disc(41, 55.76, 3.69), INK)],
  // Frown and smile differ in the sign of the depth: -4.1 arches the line, 4.1 lets it hang.
  frown: () => [line(sagging(41, 57.4, 16.4, -4.1), 2.87)],
  smile: () => [line(sagging(41, 52.48, 16.4, 4.1), 2.87)],
  singing: () => [fill(oval(41, 55.76, 5.33, 6.15), INK), fill(oval(41, 59.2, 3.1, 2.3), TONGUE)],
  twoTeeth: () => [
    fill(bar(31.16, 52.07, 19.68, 9.84, 4.92), INK),
    fill(both(bar(36.08, 52.07, 4.1, 4.51, 0.6)), 'white'),
  ],
  laughing: () => [
    fill(bowl(41, 51.25, 8.2), INK),
    fill(bar(34.03, 51.25, 13.94, 2.46, 0.6), 'white'),
  ],
}

/**
 * Three dots in a triangle: the third lies midway between the other two and 2.87 lower. This is
 * one cheek; the skin below doubles it.
 */
const freckles = [23.78, 27.88, 25.83].map((x, index) =>
  disc(x, index === 2 ? 51.25 : 48.38, 1.148),
)

/** Belly marks, cheeks and freckles, all white and faint. */
const skins = {
  ring: () => [
    { data: disc(41, 71.34, 6.56), paint: { stroke: 'white', 'stroke-width': 2.46, opacity: 0.2 } },
  ],
  cheeks: () => [fill(both(disc(26.24, 47.56, 2.87)), 'white', 0.3)],
  wideCheeks: () => [fill(both(oval(27.06, 47.56, 3.69, 2.46)), 'white', 0.3)],
  freckles: () => [fill(both(freckles.join('')), 'white', 0.35)],
  dots: () => [fill([34.44, 41, 47.56].map((x) => disc(x, 69.7, 2.05)).join(''), 'white', 0.25)],
  bars: () => [fill(both(bar(30.34, 63.96, 4.92, 24, 2.46)), 'white', 0.18)],
  stripes: () => [
    fill([63.14, 72.16].map((y) => bar(29.52, y, 22.96, 5.74, 2.87)).join(''), 'white', 0.18),
  ],
}

interface Animal {
  readonly ground: string
  readonly body: keyof typeof BODIES
  readonly colour: string
  /**
   * The colour is kept apart from the function because the crown is drawn twice, once in INK as
   * its shadow and once in this colour.
   */
  readonly top?: readonly [draw: (colour: string) => Mark[], colour: string]
  readonly skin?: readonly (keyof typeof skins)[]
  readonly eyes: keyof typeof eyes
  readonly mouth: keyof typeof mouths
}

/**
 * The order is part of the data. The catalog numbers the rows by position, so the tenth becomes
 * animals-10, and picks a picture for a seed by index. Moving, adding or removing a row would
 * change the pictures people already have.
 */
const ANIMALS: readonly Animal[] = [
  {
    ground: '#0369A1',
    body: 'bell',
    colour: '#5EEAD4',
    skin: ['ring'],
    eyes: 'angry',
    mouth: 'wavy',
  },
  {
    ground: '#A21CAF',
    body: 'dome',
    colour: '#7DD3FC',
    top: [ears(18.04), '#E2E8F0'],
    skin: ['cheeks'],
    eyes: 'angry',
    mouth: 'buckTooth',
  },
  {
    ground: '#BE123C',
    body: 'pillar',
    colour: '#6EE7B9',
    top: [antennae, '#E2E8F0'],
    eyes: 'wide',
    mouth: 'straight',
  },
  {
    ground: '#C2410C',
    body: 'lumpy',
    colour: '#F0ABFC',
    top: [ears(13.12), '#6EE7B9'],
    eyes: 'sleepySingle',
    mouth: 'buckTooth',
  },
  {
    ground: '#BE185D',
    body: 'tapered',
    colour: '#5EEAD4',
    top: [sprout, '#C4B5FD'],
    eyes: 'squeezed',
    mouth: 'tongue',
  },
  {
    ground: '#4338CA',
    body: 'leaningRight',
    colour: '#FCD34D',
    top: [sprout, '#E2E8F0'],
    eyes: 'sleepySingle',
    mouth: 'surprised',
  },
  {
    ground: '#0369A1',
    body: 'wideDome',
    colour: '#E2E8F0',
    skin: ['dots'],
    eyes: 'sad',
    mouth: 'frown',
  },
  {
    ground: '#A21CAF',
    body: 'dome',
    colour: '#FDA4AF',
    skin: ['bars', 'wideCheeks'],
    eyes: 'beads',
    mouth: 'smile',
  },
  {
    ground: '#4338CA',
    body: 'leaningLeft',
    colour: '#A5B4FC',
    top: [horns(0), '#FDA4AF'],
    skin: ['freckles'],
    eyes: 'sleepy',
    mouth: 'singing',
  },
  {
    ground: '#C2410C',
    body: 'tapered',
    colour: '#5EEAD4',
    skin: ['stripes', 'freckles'],
    eyes: 'single',
    mouth: 'twoTeeth',
  },
  {
    ground: '#A21CAF',
    body: 'block',
    colour: '#FDBA74',
    top: [horns(2.87), '#7DD3FC'],
    skin: ['wideCheeks'],
    eyes: 'sleepy',
    mouth: 'smile',
  },
  {
    ground: '#C2410C',
    body: 'block',
    colour: '#FDA4AF',
    skin: ['cheeks'],
    eyes: 'glad',
    mouth: 'laughing',
  },
]

/**
 * The key for the eyes is renamed because the table it looks up is itself called eyes.
 */
function marksOf({ body, colour, top, skin = [], eyes: eye, mouth }: Animal): Mark[] {
  const figure = BODIES[body]()
  const crown = top
    ? [
        faint(
          0.15,
          top[0](INK).map((mark) => shifted(mark, ...SHADOW)),
        ),
        ...top[0](top[1]),
      ]
    : []
  // Later marks cover earlier ones. The crown must come before the body, which hides its lower
  // end, and the face comes last so that no skin mark lies over it.
  return [
    ...crown,
    fill(moved(figure, ...SHADOW), INK, 0.15),
    fill(figure, colour),
    within(figure, [rim(figure, 2.87, 3.69, 'white', 0.16), rim(figure, -2.87, -3.69, INK, 0.1)]),
    ...skin.flatMap((name) => skins[name]()),
    ...eyes[eye](),
    ...mouths[mouth](),
  ]
}

/** Small creatures that look over the lower edge. */
export const ANIMALS_ART: readonly Drawing[] = ANIMALS.map(
  (animal) => (suffix) => picture(suffix, animal.ground, marksOf(animal)),
)
