import svgpath from 'svgpath'

/**
 * Outlines are path data in units of the canvas. The avatars hold only absolute lines and cubic
 * curves, which every reader of SVG draws alike, so arcs and relative steps are written out here.
 */
export const outline = (data: string): string =>
  svgpath(data).abs().unshort().unarc().round(3).toString()

export const moved = (data: string, right: number, down: number): string =>
  svgpath(data).translate(right, down).round(3).toString()

/** Clockwise, about a point. */
export const turned = (data: string, degrees: number, x = 0, y = 0): string =>
  svgpath(data).rotate(degrees, x, y).round(3).toString()

/** As in a mirror that stands upright at x. */
export const mirrored = (data: string, x = 41): string =>
  svgpath(data)
    .scale(-1, 1)
    .translate(2 * x, 0)
    .round(3)
    .toString()

/** A figure and its mirror image. */
export const both = (data: string, x = 41): string => data + mirrored(data, x)

export const oval = (x: number, y: number, rx: number, ry: number): string =>
  outline(`M${x - rx} ${y}a${rx} ${ry} 0 0 1 ${2 * rx} 0a${rx} ${ry} 0 0 1 ${-2 * rx} 0Z`)

export const disc = (x: number, y: number, radius: number): string => oval(x, y, radius, radius)

/** What is left of a disc that is cut off straight, so far above its centre. */
export function bowl(x: number, y: number, radius: number, above = 0): string {
  const half = Math.sqrt(radius ** 2 - above ** 2)
  return outline(
    `M${x - half} ${y - above}A${radius} ${radius} 0 ${above > 0 ? 1 : 0} 0 ${x + half} ${y - above}Z`,
  )
}

/** By its left and top edge. */
export const bar = (x: number, y: number, width: number, height: number, corner: number): string =>
  outline(
    `M${x + corner} ${y}h${width - 2 * corner}a${corner} ${corner} 0 0 1 ${corner} ${corner}` +
      `v${height - 2 * corner}a${corner} ${corner} 0 0 1 ${-corner} ${corner}` +
      `h${2 * corner - width}a${corner} ${corner} 0 0 1 ${-corner} ${-corner}` +
      `v${2 * corner - height}a${corner} ${corner} 0 0 1 ${corner} ${-corner}Z`,
  )

export const level = (x: number, y: number, length: number): string =>
  `M${x - length / 2} ${y}H${x + length / 2}`

/** A line from end to end that sags in its middle, or with a negative depth rises. */
export const sagging = (x: number, y: number, length: number, depth: number): string => {
  const bend = (depth * 4) / 3
  return outline(
    `M${x - length / 2} ${y}c${length / 4} ${bend} ${(length * 3) / 4} ${bend} ${length} 0`,
  )
}

/** An angle whose point looks to the right. */
export const chevron = (x: number, y: number, width: number, height: number): string =>
  outline(`M${x - width / 2} ${y - height / 2}l${width} ${height / 2}l${-width} ${height / 2}`)

/** Half-waves from left to right, the first one upwards. */
export function wave(x: number, y: number, step: number, height: number, halves: number): string {
  const bend = (height * 4) / 3
  const parts = Array.from(
    { length: halves },
    (_, index) =>
      `c${step * 0.36} ${index % 2 ? bend : -bend} ${step * 0.64} ${index % 2 ? bend : -bend} ${step} 0`,
  )
  return outline(`M${x - (step * halves) / 2} ${y}${parts.join('')}`)
}

export type Point = readonly [x: number, y: number]

/** Points are written as in SVG: "3,4 5,6". */
const pointsOf = (list: string): Point[] =>
  list.split(' ').map((point) => point.split(',').map(Number) as unknown as Point)

const towards = (from: Point, share: number, [x, y]: Point, [toX, toY]: Point): Point => [
  from[0] + share * (toX - x),
  from[1] + share * (toY - y),
]

function closedCurve(points: readonly Point[]): string {
  const at = (index: number) => points.at(index % points.length) as Point
  const curves = points.map((from, index) => {
    const to = at(index + 1)
    const leaving = towards(from, 1 / 6, at(index - 1), to)
    const arriving = towards(to, -1 / 6, from, at(index + 2))
    return `C${leaving} ${arriving} ${to}`
  })
  return outline(`M${at(0)}${curves.join('')}Z`)
}

/** The closed curve that runs smoothly through all points. */
export const smooth = (points: string): string => closedCurve(pointsOf(points))

/**
 * The outline of a brush stroke with round ends. Its middle runs from the first point to the last
 * and is drawn towards the two between them.
 */
export function brush(points: string, width = 2.1): string {
  const [a, b, c, d] = pointsOf(points) as [Point, Point, Point, Point]
  const STEPS = 4
  const half = width / 2
  const along = (t: number, axis: 0 | 1): readonly [place: number, speed: number] => {
    const [p, q, r, s] = [a[axis], b[axis], c[axis], d[axis]]
    const u = 1 - t
    return [
      u ** 3 * p + 3 * u * u * t * q + 3 * u * t * t * r + t ** 3 * s,
      u * u * (q - p) + 2 * u * t * (r - q) + t * t * (s - r),
    ]
  }
  /** The edge of the brush at this time, so many quarter turns from where it is going. */
  const edge = (t: number, quarters: number): Point => {
    const [[x, right], [y, down]] = [along(t, 0), along(t, 1)]
    const angle = Math.atan2(down, right) + (quarters * Math.PI) / 2
    return [x + half * Math.cos(angle), y + half * Math.sin(angle)]
  }
  const times = Array.from({ length: STEPS + 1 }, (_, step) => step / STEPS)
  return closedCurve([
    ...times.map((t) => edge(t, -1)),
    ...[-0.5, 0, 0.5].map((quarters) => edge(1, quarters)),
    ...times.toReversed().map((t) => edge(t, 1)),
    ...[1.5, 2, 2.5].map((quarters) => edge(0, quarters)),
  ])
}

/** A closed outline of round lumps, clockwise, which meet in these points. */
export function lumps(list: string, roundness = 0.56): string {
  const points = pointsOf(list)
  const arcs = points.map((to, index) => {
    const from = points.at(index - 1) as Point
    const radius = roundness * Math.hypot(to[0] - from[0], to[1] - from[1])
    return `A${radius} ${radius} 0 0 1 ${to}`
  })
  return outline(`M${points.at(-1)}${arcs.join('')}Z`)
}

export interface Box {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

/** Where a cubic curve turns back on one axis, between its ends. */
function turns(a: number, b: number, c: number, d: number): number[] {
  const square = d - a + 3 * (b - c)
  const linear = 2 * (a - 2 * b + c)
  const rest = b - a
  const root = Math.sqrt(linear ** 2 - 4 * square * rest)
  const times =
    Math.abs(square) < 1e-9
      ? [-rest / linear]
      : [1, -1].map((sign) => (sign * root - linear) / (2 * square))
  return times
    .filter((t) => t > 0 && t < 1)
    .map((t) => (1 - t) ** 3 * a + 3 * (1 - t) ** 2 * t * b + 3 * (1 - t) * t ** 2 * c + t ** 3 * d)
}

export function boxOf(data: string): Box {
  const xs: number[] = []
  const ys: number[] = []
  svgpath(data).iterate(([command, ...values], _, x, y) => {
    if (command === 'H') xs.push(values[0] as number)
    else if (command === 'V') ys.push(values[0] as number)
    else if (command !== 'Z') {
      xs.push(values.at(-2) as number)
      ys.push(values.at(-1) as number)
    }
    if (command !== 'C') return
    const [x1, y1, x2, y2, x3, y3] = values as [number, number, number, number, number, number]
    xs.push(...turns(x, x1, x2, x3))
    ys.push(...turns(y, y1, y2, y3))
  })
  return {
    left: Math.min(...xs),
    top: Math.min(...ys),
    right: Math.max(...xs),
    bottom: Math.max(...ys),
  }
}

/** Stretched and moved until it fills a box. */
export function fitted(data: string, { left, top, right, bottom }: Box): string {
  const now = boxOf(data)
  return svgpath(data)
    .translate(-now.left, -now.top)
    .scale((right - left) / (now.right - now.left), (bottom - top) / (now.bottom - now.top))
    .translate(left, top)
    .round(3)
    .toString()
}
