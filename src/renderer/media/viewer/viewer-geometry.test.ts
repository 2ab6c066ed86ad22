/*
 * Checks the arithmetic behind zooming, panning and seeking with plain numbers, without drawing
 * anything.
 */
import { expect, it } from 'vitest'
import { shouldHideVideoControls, videoSeekPosition, videoTime } from './video-viewer-controls.ts'
import { clampViewerPan, containViewerImage, zoomViewerImage } from './viewer-geometry.ts'

const viewport = { width: 1000, height: 600 }
/**
 * An image of 4 to 3 at the full 750 width, as the first two cases below expect whether it is
 * enlarged or reduced.
 */
const fitted = { width: 750, height: 562.5 }

it.each([
  [{ width: 400, height: 300 }, fitted],
  [{ width: 800, height: 600 }, fitted],
  [
    { width: 0, height: 300 },
    { width: 0, height: 0 },
  ],
])('fits an image of %o', (image, size) => {
  expect(containViewerImage({ width: 750, height: 600 }, image)).toEqual(size)
})

it('keeps what is under the pointer in place, and the image in sight', () => {
  const still = { scale: 1, offset: { x: 0, y: 0 } }
  // Doubling moves the point at 200, 100 to 400, 200, so an offset of -200, -100 brings it back
  // under the pointer.
  const near = zoomViewerImage(still, 2, { x: 200, y: 100 }, viewport, fitted)
  expect(near).toEqual({ scale: 2, offset: { x: -200, y: -100 } })
  expect(zoomViewerImage(near, 0.1, { x: 9, y: 9 }, viewport, fitted)).toEqual(still)
  // Twice 99 would be 198, but the scale stops at 4.
  expect(zoomViewerImage(near, 99, { x: 0, y: 0 }, viewport, fitted).scale).toBe(4)
  // At 1.2 the image is 900 by 675: narrower than the viewport, so x is 0, and 75 taller, so y may
  // reach half of that.
  expect(clampViewerPan({ x: 90, y: 90 }, 1.2, viewport, fitted)).toEqual({ x: 0, y: 37.5 })
})

it.each([
  [5, 10, 5],
  [11, 10, 10],
  [-1, 10, 0],
  [5, 0, 0],
  [Number.NaN, 10, 0],
])('takes %d of %d seconds for %d', (value, duration, position) => {
  expect(videoTime(value, duration)).toBe(position)
})

it('seeks nowhere without a slider, and hides the controls only from somebody who watches', () => {
  expect([videoSeekPosition(5, 10, 8), videoSeekPosition(5, 0, 8)]).toEqual([4, 0])
  expect(shouldHideVideoControls(true, true, false, true)).toBe(true)
  expect(shouldHideVideoControls(true, true, true, true)).toBe(false)
})
