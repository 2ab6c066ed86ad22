/*
 * Draws thumbs with faces as functions that take an id suffix and return an SVG document. Every
 * shape is made around the origin first; draw then turns it and moves it to its place on the
 * canvas, in that order. An entry of THUMBS gives the places of body, eyes and mouth separately,
 * all in canvas units, so moving the body does not take the face along. The tilt of the face is
 * not stored but follows from the two eyes.
 */
import { brush, fitted, mirrored, moved, outline, oval, type Point, turned } from './outlines.ts'
import { type Drawing, fill, picture } from './picture.ts'

/** Upright, with the middle of its round end at the origin. */
const THUMB = outline('M-36.9 71.07V0a36.9 35.53 0 0 1 73.8 0V71.07Z')

/** A shape of this size around the origin. */
const sized = (width: number, height: number, data: string): string =>
  fitted(outline(data), {
    left: -width / 2,
    top: -height / 2,
    right: width / 2,
    bottom: height / 2,
  })

/**
 * Only the form of this path counts, as sized stretches it to the box asked for. The raw shape
 * measures 20 by 9; a crescent of 18 by 5.8 is scaled by 0.9 and about 0.64 and spans -9 to 9 and
 * -2.9 to 2.9.
 */
const crescent = (width: number, height: number) =>
  sized(width, height, 'M-10 -5C-5 1 5 1 10 -5C7 7 -7 7 -10 -5Z')

const halfMoon = (width: number, height: number) =>
  sized(
    width,
    height,
    'M-12 -5C-6 -3.6 6 -3.6 12 -5C13 -5 13.2 -4.2 13 -3C11.6 3 6.4 6.5 0 6.5C-6.4 6.5 -11.6 3 -13 -3C-13.2 -4.2 -13 -5 -12 -5Z',
  )

/** The left one of a pair. */
const eyes = {
  heart: () =>
    sized(
      12.5,
      12.2,
      'M0 6C-3.4 3.6 -6.2 1 -6.2 -2.4C-6.2 -4.7 -4.7 -6.1 -3 -6.1C-1.6 -6.1 -0.5 -5.3 0 -4C0.5 -5.3 1.6 -6.1 3 -6.1C4.7 -6.1 6.2 -4.7 6.2 -2.4C6.2 1 3.4 3.6 0 6Z',
    ),
  oval: () => oval(0, 0, 3.3, 2.45),
  longOval: () => oval(0, 0, 4.9, 2.45),
  dot: () => oval(0, 0, 2.45, 2.05),
  closed: () => crescent(10.6, 4.1),
  // Points to the right, towards the nose; its mirror image on the other side points back to the
  // left.
  chevron: () =>
    sized(
      9,
      7.4,
      'M-4.5 -2.8C-4.3 -3.9 -3.4 -3.8 -2.8 -3.6L3.7 -0.9C4.8 -0.4 4.8 0.4 3.7 0.9L-2.8 3.6C-3.4 3.8 -4.3 3.9 -4.5 2.8C-4.6 2.2 -4.2 1.9 -3.6 1.6L0.2 0L-3.6 -1.6C-4.2 -1.9 -4.6 -2.2 -4.5 -2.8Z',
    ),
  // The fitting stretches the finished outline of the brush, so the thickness of 1.5 is scaled
  // along with the arch.
  arch: () => sized(7.4, 3.3, brush('-3,1 -2,-1.8 2,-1.8 3,1', 1.5)),
}

const mouths = {
  kiss: () =>
    sized(
      5.8,
      9,
      'M-2.4 -4C-0.5 -5 2.9 -4.6 2.9 -2.1C2.9 -1.1 2.3 -0.4 1.7 0C2.3 0.4 2.9 1.1 2.9 2.1C2.9 4.6 -0.5 5 -2.4 4C-3.1 3.6 -2.9 2.5 -2 2.5C-0.6 2.9 0.9 2.9 0.9 1.9C0.9 1.2 0 1 -0.8 0.9C-1.6 0.7 -1.6 -0.7 -0.8 -0.9C0 -1 0.9 -1.2 0.9 -1.9C0.9 -2.9 -0.6 -2.9 -2 -2.5C-2.9 -2.5 -3.1 -3.6 -2.4 -4Z',
    ),
  laugh: () => halfMoon(24.6, 11.5),
  smallLaugh: () => halfMoon(19.7, 7.4),
  smile: () => crescent(18, 5.8),
  smallSmile: () => crescent(13.9, 4.9),
}

interface Thumb {
  readonly ground: string
  readonly colour: string
  /** In degrees, clockwise. */
  readonly turn: number
  /** The middle of the round end. */
  readonly tip: Point
  /**
   * Both points are the middles of the eyes, and they must be given with the left one first:
   * swapped, they would turn the whole face by half a circle.
   */
  readonly eyes: readonly [kind: keyof typeof eyes, left: Point, right: Point]
  readonly mouth: readonly [kind: keyof typeof mouths, middle: Point]
}

const NAVY = '#0A5B83'
/**
 * Also decides the colour of the face, since draw compares the body with it.
 */
const BLUE = '#1C799F'
const CYAN = '#69D2E7'
const CREAM = '#F1F4DC'
const ORANGE = '#F88C49'

/**
 * Position here is position in the exported list. The straight sides of a thumb are 71.07 long,
 * which takes its lower end past the canvas at each turn and tip used here.
 */
const THUMBS: readonly Thumb[] = [
  {
    ground: NAVY,
    colour: BLUE,
    turn: 17,
    tip: [44.53, 42.47],
    eyes: ['heart', [36.5, 29.8], [61.2, 33.9]],
    mouth: ['kiss', [45.4, 51.7]],
  },
  {
    ground: BLUE,
    colour: CREAM,
    turn: -18.6,
    tip: [32.86, 43.15],
    eyes: ['heart', [17.6, 41.8], [36.1, 30.8]],
    mouth: ['kiss', [38.1, 55.3]],
  },
  {
    ground: CREAM,
    colour: BLUE,
    turn: 15.7,
    tip: [48.01, 45.38],
    eyes: ['heart', [40.7, 32.3], [60.9, 35.3]],
    mouth: ['laugh', [47.7, 54.9]],
  },
  {
    ground: CREAM,
    colour: CYAN,
    turn: -18.3,
    tip: [37.15, 44.94],
    eyes: ['oval', [23.7, 45], [41.2, 38.1]],
    mouth: ['kiss', [39.6, 60.1]],
  },
  {
    ground: ORANGE,
    colour: CREAM,
    turn: -7.1,
    tip: [41.93, 48.07],
    eyes: ['closed', [24.2, 44.2], [49.1, 40.1]],
    mouth: ['smile', [39.8, 61.2]],
  },
  {
    ground: CYAN,
    colour: CREAM,
    turn: 2.3,
    tip: [40.11, 42.47],
    eyes: ['oval', [42.2, 35.7], [54.1, 38.5]],
    mouth: ['smallLaugh', [43.6, 57]],
  },
  {
    ground: CREAM,
    colour: CYAN,
    turn: 5.9,
    tip: [42.07, 42.87],
    eyes: ['closed', [39.4, 35.3], [55.5, 36.9]],
    mouth: ['smallLaugh', [45.4, 56.7]],
  },
  {
    ground: CYAN,
    colour: BLUE,
    turn: -13,
    tip: [38.57, 45.2],
    eyes: ['closed', [26.6, 40.1], [42.3, 32.6]],
    mouth: ['kiss', [43.7, 55.9]],
  },
  {
    ground: CREAM,
    colour: CYAN,
    turn: -2.4,
    tip: [38.44, 42.12],
    eyes: ['chevron', [37.2, 35.1], [52.6, 36.2]],
    mouth: ['laugh', [43.5, 55.9]],
  },
  {
    ground: BLUE,
    colour: CREAM,
    turn: -12.9,
    tip: [38.6, 45.89],
    eyes: ['longOval', [23.4, 46.6], [38, 38]],
    mouth: ['smile', [40.9, 59.6]],
  },
  {
    ground: CYAN,
    colour: ORANGE,
    turn: -12.1,
    tip: [39.8, 39.43],
    eyes: ['dot', [37.3, 34.4], [46.3, 34.6]],
    mouth: ['smallSmile', [41.8, 54.5]],
  },
  {
    ground: NAVY,
    colour: BLUE,
    turn: -3.7,
    tip: [38.61, 42.27],
    eyes: ['arch', [25.1, 33.8], [43.7, 30.3]],
    mouth: ['laugh', [38, 51]],
  },
]

function draw({ colour, turn, tip, eyes: [eye, left, right], mouth: [mouth, middle] }: Thumb) {
  // White goes on the one dark body colour in the list; a body in any other colour, NAVY included,
  // gets black.
  const ink = colour === BLUE ? 'white' : 'black'
  // The slope of the line between the eyes, in degrees. For the first thumb they lie 24.7 apart
  // across and 4.1 down, which gives about 9.4, while its body is turned by 17.
  const lean = (Math.atan2(right[1] - left[1], right[0] - left[0]) * 180) / Math.PI
  // Turning has to come before moving, because the turn is about the origin, where the shape still
  // has its middle. Afterwards it would swing the shape around the corner of the canvas.
  const feature = (data: string, at: Point) => fill(moved(turned(data, lean), ...at), ink)
  // Serves both eyes. The right one is mirrored at 0, not at the default of 41, as the shape is
  // still at the origin, and before the turn, so that both eyes follow the same slope.
  const shape = eyes[eye]()
  return [
    fill(moved(turned(THUMB, turn), ...tip), colour),
    feature(shape, left),
    feature(mirrored(shape, 0), right),
    feature(mouths[mouth](), middle),
  ]
}

/** Thumbs with faces, of three flat colours each. */
export const THUMB_ART: readonly Drawing[] = THUMBS.map(
  (thumb) => (suffix) => picture(suffix, thumb.ground, draw(thumb)),
)
