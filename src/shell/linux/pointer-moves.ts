import type { Geometry } from 'x11'
import type { WindowLook } from '../native-window.ts'
import type { Display } from './display.ts'

interface Point {
  readonly x: number
  readonly y: number
}

type Box = Point & { readonly width: number; readonly height: number }

/** Where a window lies once the pointer has dragged an edge, or the whole of it, this far. */
export function dragged(box: Box, edge: string, by: Point, least: WindowLook): Box {
  if (edge === '') return { ...box, x: box.x + by.x, y: box.y + by.y }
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
export function createPointerMoves({ x, root, ask }: Display, window: number, least: WindowLook) {
  let start: Promise<{ box: Box; pointer: Point }> | undefined
  let isMoving = false

  async function pointer(): Promise<Point> {
    const { rootX, rootY } = await ask<{ rootX: number; rootY: number }>((reply) =>
      x.QueryPointer(root, reply),
    )
    return { x: rootX, y: rootY }
  }

  async function box(): Promise<Box> {
    const [{ width, height }, { destX, destY }] = await Promise.all([
      ask<Geometry>((reply) => x.GetGeometry(window, reply)),
      ask<{ destX: number; destY: number }>((reply) =>
        x.TranslateCoordinates(window, root, 0, 0, reply),
      ),
    ])
    return { x: destX, y: destY, width, height }
  }

  let edge = ''
  return {
    press(at: string): void {
      edge = at
      start = Promise.all([box(), pointer()]).then(([from, to]) => ({ box: from, pointer: to }))
      start.catch(() => {})
    },
    /** The pointer's notices come faster than windows move: those in between are left out. */
    move(): void {
      if (!start || isMoving) return
      isMoving = true
      Promise.all([start, pointer()])
        .then(([from, to]) => {
          const by = { x: to.x - from.pointer.x, y: to.y - from.pointer.y }
          x.ConfigureWindow(window, dragged(from.box, edge, by, least))
        })
        .catch(() => {})
        .finally(() => {
          isMoving = false
        })
    },
    release(): void {
      start = undefined
    },
  }
}
