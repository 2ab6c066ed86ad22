export interface Size {
  readonly width: number
  readonly height: number
}

export interface Offset {
  readonly x: number
  readonly y: number
}

export interface View {
  readonly scale: number
  /** From the middle of the viewport to that of the image. */
  readonly offset: Offset
}

const MOST_SCALE = 4

const limit = (value: number, most: number): number =>
  most > 0 ? Math.min(most, Math.max(-most, value)) : 0

/** As large as it fits. */
export function containViewerImage(viewport: Size, image: Size): Size {
  const sides = [viewport.width, viewport.height, image.width, image.height]
  if (sides.some((side) => side <= 0)) return { width: 0, height: 0 }
  const factor = Math.min(viewport.width / image.width, viewport.height / image.height)
  return { width: image.width * factor, height: image.height * factor }
}

/** Lets no edge of the image come in where the image could fill the viewport. */
export function clampViewerPan(offset: Offset, scale: number, viewport: Size, fitted: Size) {
  const maxX = Math.max(0, (fitted.width * scale - viewport.width) / 2)
  const maxY = Math.max(0, (fitted.height * scale - viewport.height) / 2)
  return { x: limit(offset.x, maxX), y: limit(offset.y, maxY) }
}

/** What is under the focal point stays there, as far as the edges allow. */
export function zoomViewerImage(
  view: View,
  factor: number,
  focal: Offset,
  viewport: Size,
  fitted: Size,
): View {
  const scale = Math.min(MOST_SCALE, Math.max(1, view.scale * factor))
  const ratio = scale / view.scale
  const offset = {
    x: focal.x - (focal.x - view.offset.x) * ratio,
    y: focal.y - (focal.y - view.offset.y) * ratio,
  }
  return { scale, offset: clampViewerPan(offset, scale, viewport, fitted) }
}
