/*
 * Lays the controls over a film that is passed in as children, and reports play, pause and seek to
 * its owner. Playing state and position come in as props; only a drag in progress, and whether the
 * controls are shown, is kept here. Pointer moves, clicks on the film and focus on the slider all
 * lead to show(), which restarts the timer that calls hide(). A drag previews its position locally
 * and sends a single seek on release.
 */
import {
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react'
import { PlayGlyph } from '../play-glyph.tsx'
import {
  formatVideoTime,
  shouldHideVideoControls,
  VIDEO_CONTROLS_HIDE_MS,
  videoSeekPosition,
  videoTime,
} from './video-viewer-controls.ts'
import type { OnCommand } from './viewer-asset.ts'
import { ViewerIcon } from './viewer-icon.tsx'
import type { ViewerLabels } from './viewer-text.ts'

const STEP_MS = 5000

interface MessageVideoViewerProps {
  assetId: string
  playing: boolean
  positionMs: number
  durationMs: number
  active: boolean
  labels: ViewerLabels
  onCommand: OnCommand
  onSeekAndPlay: (assetId: string, positionMs: number) => void
  /** The film itself. */
  children: ReactNode
}

/** What drives a film. It hides while nobody needs it. */
export function MessageVideoViewer({
  assetId,
  playing,
  positionMs,
  durationMs,
  active,
  labels,
  onCommand,
  onSeekAndPlay,
  children,
}: MessageVideoViewerProps) {
  const stage = useRef<HTMLDivElement>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // The id of the pointer that holds the slider, or undefined without a drag. As a ref it can be
  // read at once by the handlers, before any new render.
  const captured = useRef<number>(undefined)
  const [isShown, setIsShown] = useState(true)
  const [dragMs, setDragMs] = useState<number>()
  // While dragging, the pointer's place wins over the film's, so the thumb doesn't jump back as
  // playback goes on. At 30000 of 120000 ms the bar stands at 25 percent.
  const value = videoTime(dragMs ?? positionMs, durationMs)
  const percent = durationMs > 0 ? (value * 100) / durationMs : 0
  const elapsed = formatVideoTime(value / 1000)
  const canSeek = active && durationMs > 0

  function hide(): void {
    clearTimeout(timer.current)
    // The keys must go on reaching the viewer.
    if (stage.current?.contains(document.activeElement)) {
      // This has to come before the controls are removed, since removing a focused button would
      // drop the focus to the body.
      stage.current.focus({ preventScroll: true })
    }
    setIsShown(false)
  }

  // Each call starts the waiting time anew. No timer is set while the film is paused, the slider
  // is held or the window is inactive, so the controls then stay.
  function show(): void {
    clearTimeout(timer.current)
    setIsShown(true)
    if (shouldHideVideoControls(true, playing, captured.current !== undefined, active)) {
      timer.current = setTimeout(hide, VIDEO_CONTROLS_HIDE_MS)
    }
  }

  function finish(): void {
    // Cleared before show(), which reads it: a pointer still noted here would keep the timer from
    // starting.
    captured.current = undefined
    setDragMs(undefined)
    show()
  }

  // Becoming inactive gives up an unfinished drag without seeking.
  const change = useEffectEvent(() => (active ? show() : finish()))
  // biome-ignore lint/correctness/useExhaustiveDependencies: it runs when these two change
  useEffect(() => {
    change()
    return () => clearTimeout(timer.current)
  }, [active, playing])

  // Expects an event whose currentTarget is the slider. At 150 pixels into a slider of 600, a film
  // of 120000 ms gives 30000.
  function positionAt({ currentTarget, clientX }: PointerEvent): number {
    const { left, width } = currentTarget.getBoundingClientRect()
    return Math.round(videoSeekPosition(clientX - left, width, durationMs))
  }

  function press(event: PointerEvent): void {
    if (event.button !== 0 || !canSeek) return
    event.currentTarget.setPointerCapture(event.pointerId)
    captured.current = event.pointerId
    setDragMs(positionAt(event))
    show()
  }

  function release(event: PointerEvent): void {
    if (event.pointerId !== captured.current) return
    const position = positionAt(event)
    // Ends the drag before the browser reports the lost capture, whose handler then finds no
    // pointer and does nothing. A capture lost without a release ends there, with no seek.
    finish()
    if (active) onSeekAndPlay(assetId, position)
  }

  function step(event: KeyboardEvent): void {
    const targets: Readonly<Record<string, number>> = {
      ArrowLeft: positionMs - STEP_MS,
      ArrowRight: positionMs + STEP_MS,
      Home: 0,
      End: durationMs,
    }
    // Other keys pass through untouched. Arrows do too while the duration is zero, so the
    // surrounding viewer may use them to step between files.
    if (!canSeek || !Object.hasOwn(targets, event.key)) return
    event.preventDefault()
    show()
    // The clamp keeps steps within the film: ArrowRight at 118000 of 120000 ms goes to 120000, not
    // 123000.
    onSeekAndPlay(assetId, videoTime(targets[event.key], durationMs))
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its buttons do the same by keyboard
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <div
      ref={stage}
      className="viewer-stage"
      tabIndex={-1}
      onPointerMove={show}
      onClick={({ target, currentTarget }) => target === currentTarget && hide()}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: as above */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: as above */}
      <div className="viewer-frame" onClick={show}>
        {children}
      </div>
      {isShown && (
        <>
          <button
            type="button"
            className="viewer-play"
            aria-label={playing ? labels.pause : labels.play}
            onClick={() => {
              // This still sees the old playing value; the effect on playing runs show() again
              // once the new one arrives.
              show()
              if (active) void onCommand({ action: 'set-playing', playing: !playing })
            }}
          >
            {playing ? <PlayGlyph playing size={24} /> : <ViewerIcon name="viewerPlay" />}
          </button>
          <div className="viewer-progress" dir="ltr">
            <span>{elapsed}</span>
            <div
              role="slider"
              tabIndex={0}
              aria-label={labels.progress}
              aria-valuemin={0}
              aria-valuenow={Math.round(value / 1000)}
              aria-valuemax={Math.ceil(durationMs / 1000)}
              aria-valuetext={elapsed}
              onFocus={show}
              onKeyDown={step}
              onPointerDown={press}
              onPointerMove={(event) => {
                if (active && event.pointerId === captured.current) setDragMs(positionAt(event))
              }}
              onPointerUp={release}
              onLostPointerCapture={() => captured.current !== undefined && finish()}
            >
              <span className="viewer-rail">
                <span style={{ inlineSize: `${percent}%` }} />
              </span>
              <span
                className="viewer-thumb"
                data-dragged={dragMs !== undefined}
                style={{ insetInlineStart: `${percent}%` }}
              >
                {dragMs === undefined && <ViewerIcon name="viewerSeekThumb" />}
              </span>
            </div>
            <span>{formatVideoTime(durationMs / 1000)}</span>
          </div>
        </>
      )}
    </div>
  )
}
