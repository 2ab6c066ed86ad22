/*
 * Shows one picture fitted to its canvas, zooms it by the wheel and moves it by dragging. The
 * canvas size, the picture's natural size and the view together decide what is drawn; both sizes
 * start at zero, and wheel and press do nothing while the fitted width is zero. Stored offsets are
 * clamped again at each use, since a resize can leave one too large.
 */
import { type PointerEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import {
  clampViewerPan,
  containViewerImage,
  type Offset,
  type Size,
  type View,
  zoomViewerImage,
} from './viewer-geometry.ts'

interface MessageImageViewerProps {
  displayUrl: string
  name: string
  onDecodeError: () => void
}

const NOTHING: Size = { width: 0, height: 0 }
const WIDEST = 0.75
const LINE = 16
const MOST_DELTA = 500
const DELTA_PER_E = 420

/**
 * Holds the pointer's last place, not where the drag began, so each move adds only the distance
 * since the one before.
 */
interface Drag extends Offset {
  readonly pointerId: number
}

/** Zooms by the wheel, about the pointer, and moves a zoomed image with it. */
export function MessageImageViewer({ displayUrl, name, onDecodeError }: MessageImageViewerProps) {
  const canvas = useRef<HTMLDivElement>(null)
  const drag = useRef<Drag>(undefined)
  const [bounds, setBounds] = useState(NOTHING)
  const [natural, setNatural] = useState(NOTHING)
  const [view, setView] = useState<View>({ scale: 1, offset: { x: 0, y: 0 } })
  // Only three quarters of the width may be filled: a canvas of 1000 by 600 leaves 750 by 600, in
  // which a picture of 400 by 300 becomes 750 by 562.5.
  const fitted = containViewerImage({ ...bounds, width: bounds.width * WIDEST }, natural)
  const shown = clampViewerPan(view.offset, view.scale, bounds, fitted)

  const zoom = useEffectEvent((event: WheelEvent) => {
    if (!canvas.current || fitted.width === 0 || event.deltaY === 0) return
    event.preventDefault()
    const { left, top, width, height } = canvas.current.getBoundingClientRect()
    const focal = { x: event.clientX - left - width / 2, y: event.clientY - top - height / 2 }
    // The wheel may report pixels, lines or pages: three lines count as 48 pixels, and one page as
    // the canvas height.
    const unit = [1, LINE, height][event.deltaMode] ?? 1
    const delta = Math.min(MOST_DELTA, Math.max(-MOST_DELTA, event.deltaY * unit))
    // The exponential lets equal turns forth and back cancel out. A delta of -420 enlarges by e,
    // about 2.72, and the cap of 500 holds one event to a factor of about 3.29 either way.
    const factor = Math.exp(-delta / DELTA_PER_E)
    setView((before) => {
      const offset = clampViewerPan(before.offset, before.scale, bounds, fitted)
      return zoomViewerImage({ ...before, offset }, factor, focal, bounds, fitted)
    })
  })

  useEffect(() => {
    const element = canvas.current
    if (!element) return
    const observer = new ResizeObserver(() => {
      const { clientWidth: width, clientHeight: height } = element
      setBounds({ width, height })
    })
    observer.observe(element)
    // React's own listeners could not keep the page from scrolling.
    const onWheel = (event: WheelEvent) => zoom(event)
    element.addEventListener('wheel', onWheel, { passive: false })
    return () => {
      observer.disconnect()
      element.removeEventListener('wheel', onWheel)
    }
  }, [])

  function press({ button, currentTarget, pointerId, clientX: x, clientY: y }: PointerEvent): void {
    if (button !== 0 || view.scale <= 1 || fitted.width === 0) return
    currentTarget.setPointerCapture(pointerId)
    drag.current = { pointerId, x, y }
  }

  function move({ pointerId, clientX: x, clientY: y }: PointerEvent): void {
    const last = drag.current
    if (last?.pointerId !== pointerId) return
    drag.current = { pointerId, x, y }
    setView(({ scale, offset }) => {
      const from = clampViewerPan(offset, scale, bounds, fitted)
      const to = { x: from.x + x - last.x, y: from.y + y - last.y }
      return { scale, offset: clampViewerPan(to, scale, bounds, fitted) }
    })
  }

  return (
    <div
      ref={canvas}
      className="viewer-canvas"
      data-zoomed={view.scale > 1}
      onPointerDown={press}
      onPointerMove={move}
      onLostPointerCapture={({ pointerId }) => {
        // Capture is lost on release as well as on cancel, so this one handler ends the drag in
        // both cases.
        if (drag.current?.pointerId === pointerId) drag.current = undefined
      }}
    >
      <img
        src={displayUrl}
        alt={name}
        draggable={false}
        style={{
          inlineSize: fitted.width,
          blockSize: fitted.height,
          transform: `translate(${shown.x}px, ${shown.y}px) scale(${view.scale})`,
        }}
        onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) =>
          setNatural({ width, height })
        }
        onError={onDecodeError}
      />
    </div>
  )
}
