import { setTimeout } from 'node:timers/promises'
import type { WindowLook } from '../native-window.ts'
import type { Box, Display } from './display.ts'

interface Point {
  readonly x: number
  readonly y: number
}

type Least = Pick<WindowLook, 'minWidth' | 'minHeight'>

/** How far a maximised window is pulled before it comes loose. */
const PULL = 8
/** In the pointer's answer, the bit of the first button. */
const BUTTON = 0x100
const FRAME_MS = 16

/** Where a window lies once the pointer has dragged an edge this far. */
function resized(box: Box, edge: string, by: Point, least: Least): Box {
  const grown = (size: number, way: number, min: number) => Math.max(min, size + way)
  const horizontal = edge.includes('e') ? by.x : edge.includes('w') ? -by.x : 0
  const vertical = edge.includes('s') ? by.y : edge.includes('n') ? -by.y : 0
  const width = grown(box.width, horizontal, least.minWidth)
  const height = grown(box.height, vertical, least.minHeight)
  return {
    x: edge.includes('w') ? box.x + box.width - width : box.x,
    y: edge.includes('n') ? box.y + box.height - height : box.y,
    width,
    height,
  }
}

/** The engine holds the pointer while it is pressed, so the window manager can't move the window. */
export function createPointerMoves(
  display: Display,
  window: number,
  least: Least,
  maximized: { is(): boolean; end(): void },
) {
  const { x, root, ask, boxOf } = display
  interface Drag {
    readonly edge: string
    readonly start: Promise<[window: Box, pointer: Point]>
    isLoose: boolean
  }
  let drag: Drag | undefined
  let isMoving = false
  let isBehind = false

  async function pointer(): Promise<Point & { isPressed: boolean }> {
    const { rootX, rootY, keyMask } = await ask<Record<'rootX' | 'rootY' | 'keyMask', number>>(
      (reply) => x.QueryPointer(root, reply),
    )
    return { x: rootX, y: rootY, isPressed: (keyMask & BUTTON) !== 0 }
  }

  /** The pointer's notices come faster than windows move: those in between are left out. */
  async function follow(): Promise<void> {
    isMoving = true
    try {
      while (drag && isBehind) {
        isBehind = false
        const { edge, start } = drag
        const [[from, origin], to] = await Promise.all([start, pointer()])
        const by = { x: to.x - origin.x, y: to.y - origin.y }
        if (edge !== '') x.ConfigureWindow(window, resized(from, edge, by, least))
        else if (!maximized.is()) {
          // One that has come loose is smaller now, and still hangs where the pointer took it.
          const { width } = await boxOf(window)
          const held = Math.round(((origin.x - from.x) / from.width) * width)
          x.ConfigureWindow(window, { x: to.x - held, y: from.y + by.y })
        } else if (Math.hypot(by.x, by.y) > PULL) {
          drag.isLoose = true
          maximized.end()
        }
      }
    } finally {
      isMoving = false
    }
  }

  function move(): void {
    isBehind = true
    if (!isMoving) follow().catch(() => {})
  }

  /** The engine lets go of the pointer when the window comes loose, though it is still pressed. */
  async function followLoose(loose: Drag): Promise<void> {
    while (drag === loose && (await pointer()).isPressed) {
      move()
      await setTimeout(FRAME_MS)
    }
    if (drag === loose) drag = undefined
  }

  return {
    press(edge: string): void {
      drag = { edge, start: Promise.all([boxOf(window), pointer()]), isLoose: false }
      drag.start.catch(() => {}) // the window is gone
    },
    move,
    release(): void {
      if (drag?.isLoose) followLoose(drag).catch(() => {})
      else drag = undefined
    },
  }
}
