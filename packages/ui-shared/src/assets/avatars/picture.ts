import { boxOf, moved } from './outlines.ts'

/** What an avatar is made of, from the back to the front. */
export type Mark =
  | { readonly data: string; readonly paint: Readonly<Record<string, string | number>> }
  | { readonly opacity: number; readonly marks: readonly Mark[] }
  | { readonly within: string; readonly marks: readonly Mark[] }

/** Its document, with a suffix that sets its ids apart from those of other pictures on the page. */
export type Drawing = (suffix: string) => string

export const INK = '#1E293B'

export const fill = (data: string, colour: string, opacity?: number): Mark => ({
  data,
  paint: { fill: colour, ...(opacity && { opacity }) },
})

/** A line with round ends, and with round corners where it has any. */
export const line = (
  data: string,
  width: number,
  colour: string = INK,
  more: Readonly<Record<string, string | number>> = { 'stroke-linejoin': 'round' },
): Mark => ({
  data,
  paint: { stroke: colour, 'stroke-width': width, 'stroke-linecap': 'round', ...more },
})

/** Marks of which only what lies inside an outline shows. */
export const within = (outline: string, marks: readonly Mark[]): Mark => ({
  within: outline,
  marks,
})

export const faint = (opacity: number, marks: readonly Mark[]): Mark => ({ opacity, marks })

/** What a copy of the outline, moved so far, leaves of it: a light or dark edge. */
export const rim = (
  outline: string,
  right: number,
  down: number,
  colour: string,
  opacity: number,
): Mark => ({
  data: outline + moved(outline, right, down),
  paint: { opacity, 'fill-rule': 'evenodd', 'clip-rule': 'evenodd', fill: colour },
})

/** The same mark elsewhere. */
export const shifted = (mark: Mark, right: number, down: number): Mark =>
  'data' in mark ? { ...mark, data: moved(mark.data, right, down) } : mark

const SIDE = 82
const CANVAS = `M${SIDE} 0H0V${SIDE}H${SIDE}V0Z`

const tag = (name: string, attributes: Readonly<Record<string, string | number>>, end = '>') =>
  `<${name}${Object.entries(attributes)
    .map(([key, value]) => ` ${key}="${value}"`)
    .join('')}${end}`

const path = (data: string, paint: Readonly<Record<string, string | number>>) =>
  tag('path', { d: data, ...paint }, '/>')

/** The box in whole units, so that no edge is cut through the middle of a pixel. */
function region(data: string): Record<string, number> {
  const { left, top, right, bottom } = boxOf(data)
  const [x, y] = [Math.floor(left), Math.floor(top)]
  return { x, y, width: Math.ceil(right) - x, height: Math.ceil(bottom) - y }
}

/** The document of an avatar: its marks on a ground of one colour. */
export function picture(suffix: string, background: string, marks: readonly Mark[]): string {
  let masks = 0

  function inside(outline: string, content: () => string[]): string[] {
    const id = `mask${masks++}_${suffix}`
    return [
      tag('mask', {
        id,
        style: 'mask-type:luminance',
        maskUnits: 'userSpaceOnUse',
        ...region(outline),
      }),
      path(outline, { fill: 'white' }),
      '</mask>',
      tag('g', { mask: `url(#${id})` }),
      ...content(),
      '</g>',
    ]
  }

  const draw = (mark: Mark): string[] => {
    if ('data' in mark) return [path(mark.data, mark.paint)]
    const content = () => mark.marks.flatMap(draw)
    if ('within' in mark) return inside(mark.within, content)
    return [tag('g', { opacity: mark.opacity }), ...content(), '</g>']
  }

  const clip = `clip0_${suffix}`
  return [
    tag('svg', {
      width: SIDE,
      height: SIDE,
      viewBox: `0 0 ${SIDE} ${SIDE}`,
      fill: 'none',
      xmlns: 'http://www.w3.org/2000/svg',
    }),
    tag('g', { 'clip-path': `url(#${clip})` }),
    ...inside(CANVAS, () => [fill(CANVAS, background), ...marks].flatMap(draw)),
    '</g>',
    '<defs>',
    tag('clipPath', { id: clip }),
    tag('rect', { width: SIDE, height: SIDE, fill: 'white' }, '/>'),
    '</clipPath>',
    '</defs>',
    '</svg>',
  ].join('\n')
}
