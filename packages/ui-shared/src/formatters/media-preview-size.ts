const MOST_HEIGHT = 260

const isSize = (value: number | undefined): value is number =>
  value !== undefined && value > 0 && Number.isFinite(value)

/** As large as there is room, small media too. What does not say its size gets a box of its own. */
export function mediaPreviewSize(
  width: number | undefined,
  height: number | undefined,
  maxWidth: number,
  fallbackHeight: number,
): { readonly width: number; readonly height: number } {
  if (!isSize(width) || !isSize(height)) return { width: maxWidth, height: fallbackHeight }
  const scale = Math.min(maxWidth / width, MOST_HEIGHT / height)
  return { width: width * scale, height: height * scale }
}
