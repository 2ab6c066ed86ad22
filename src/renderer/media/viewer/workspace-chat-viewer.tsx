/*
 * Plays the video or voice that the viewer state asks for, and draws the viewer around it when
 * there is something to see. The state comes in through `viewer` and wishes go out through
 * `execute`; the effects bring the media element in line with it. The element is held in state, so
 * the effects run again when another one is mounted. A failure is remembered by its URL and turns
 * the view into a failed one, even for a voice, which otherwise has no overlay. Times are
 * milliseconds outside and seconds on the element.
 */
import { formatBytes } from '@quorl/ui-shared/formatters'
import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import type { ViewerState } from '../../../bridge/chat/index.ts'
import type { WindowClient, WindowSnapshot } from '../../../bridge/index.ts'
import { WORKSPACE_LOCALE } from '../../product-ui/index.ts'
import { bindMediaPlayback } from './media-playback.ts'
import { MessageMediaViewer, type VisualState } from './message-media-viewer.tsx'
import { recordPlayer } from './video-log.ts'
import type { Download, OnCommand, ViewerAsset } from './viewer-asset.ts'
import { viewerText } from './viewer-text.ts'

export interface WorkspaceChatViewerProps {
  viewer: Exclude<ViewerState, { status: 'closed' }>
  asset?: ViewerAsset
  isVoice: boolean
  download: Download
  windowApi: Pick<WindowClient, 'subscribe'>
  native: Pick<WindowSnapshot, 'visible' | 'minimized'>
  /** Where a picture or film is shown, once `setOverlay` has asked for it. */
  host?: HTMLElement
  setOverlay: (isOpen: boolean) => void
  execute: OnCommand
}

const LABELS = viewerText(WORKSPACE_LOCALE)

/**
 * Carries the URL it was read from, so that the time of an earlier video isn't shown for the next.
 */
interface Clock {
  readonly url: string
  readonly positionMs: number
  readonly durationMs: number
}

/** The player behind the viewer. A voice is heard without one. */
export function WorkspaceChatViewer({
  viewer,
  asset,
  isVoice,
  download,
  windowApi,
  native,
  host,
  setOverlay,
  execute,
}: WorkspaceChatViewerProps) {
  const [media, setMedia] = useState<HTMLMediaElement | null>(null)
  const [failedUrl, setFailedUrl] = useState<string>()
  const [clock, setClock] = useState<Clock>()
  const player = viewer.status === 'video' || viewer.status === 'voice' ? viewer : undefined
  const attempt = player?.logAttempt
  const url = 'displayUrl' in viewer ? viewer.displayUrl : undefined
  // Comparing URLs lets a failure lapse by itself as soon as another URL is shown, with nothing to
  // reset.
  const hasFailed = url !== undefined && url === failedUrl
  // A voice that is still loading counts too, or an overlay would open for it and vanish once it
  // plays.
  const isAlone = viewer.status === 'voice' || (viewer.status === 'loading' && isVoice)
  const hasOverlay = hasFailed || !isAlone
  const active = native.visible && !native.minimized
  // A hidden or minimized window pauses the element but leaves `viewer.playing` as it was, so
  // playback goes on when the window is back.
  const isPlaying = player?.playing === true && active
  const positionMs = player?.positionMs

  type Stage = Parameters<typeof recordPlayer>[1]
  // Does nothing without a log attempt or an element, so callers needn't check for either.
  function record(stage: Stage, element = media, reason?: unknown): void {
    if (attempt && element) recordPlayer(attempt, stage, element, reason)
  }
  function fail(stage: Stage, element: HTMLMediaElement, reason?: unknown): void {
    record(stage, element, reason)
    setFailedUrl(url)
  }

  // The cleanup withdraws the request when the viewer goes away, or the host could stay open with
  // nothing in it.
  useLayoutEffect(() => {
    setOverlay(hasOverlay)
    return () => setOverlay(false)
  }, [hasOverlay, setOverlay])

  // Effect events see the URL and `execute` of the latest render without being dependencies;
  // otherwise a new `execute` would bind and play the element again.
  const refuse = useEffectEvent(fail)
  const closeViewer = useEffectEvent(() => void execute({ action: 'close-viewer' }))

  useEffect(() => {
    if (!media) return
    // Binding is asynchronous. Once the element is replaced, a late failure or close request must
    // not touch the viewer that now shows something else.
    let isCurrent = true
    const binding = bindMediaPlayback(media, windowApi, () => isCurrent && closeViewer())
    binding.catch((error) => isCurrent && refuse('binding-failed', media, error))
    return () => {
      isCurrent = false
      // Closes the binding even if it is only ready after the cleanup has run.
      binding.then(
        (close) => close(),
        () => {}, // told above
      )
    }
  }, [media, windowApi])

  useEffect(() => {
    if (!media) return
    if (!isPlaying) {
      media.pause()
      return
    }
    let isCurrent = true
    media.play().catch((error) => {
      // Browsers reject a pending `play()` with an AbortError when a pause or a new load
      // interrupts it, which is no failure. `Object(error)` keeps the lookup of `name` from
      // throwing for null or undefined.
      if (isCurrent && Object(error).name !== 'AbortError') refuse('play-rejected', media, error)
    })
    return () => {
      isCurrent = false
    }
  }, [media, isPlaying])

  useEffect(() => {
    if (!media || positionMs === undefined) return
    const move = () => {
      media.currentTime = positionMs / 1000
    }
    // A position that arrives before the metadata waits for it: 2500 ms becomes 2.5 s once the
    // duration is known. The cleanup drops a waiting move, so an older position can't overrule a
    // newer one.
    if (media.readyState >= HTMLMediaElement.HAVE_METADATA) {
      move()
      return
    }
    media.addEventListener('loadedmetadata', move, { once: true })
    return () => media.removeEventListener('loadedmetadata', move)
  }, [media, positionMs])

  // Checks again after the wait in `seekAndPlay`, because by then another asset may be shown, the
  // window hidden or the element removed.
  const seekNow = useEffectEvent((assetId: string, position: number) => {
    const isStill = viewer.status === 'video' && viewer.assetId === assetId && active
    if (!isStill || !media?.isConnected) return
    media.currentTime = position / 1000
    if (!viewer.playing) void execute({ action: 'set-playing', playing: true })
  })
  const [seek, setSeek] = useState<{ assetId: string; position: number }>()
  // Each accepted seek is a new object, so this runs even for the same position twice. The effect
  // on `positionMs` would miss that, as its number hasn't changed.
  useEffect(() => {
    if (seek) seekNow(seek.assetId, seek.position)
  }, [seek])

  async function seekAndPlay(assetId: string, position: number): Promise<void> {
    const isTaken = await execute({ action: 'seek', positionMs: Math.round(position) })
    if (isTaken) setSeek({ assetId, position })
  }

  function tick({ currentTarget }: { currentTarget: HTMLMediaElement }): void {
    const { duration, currentTime } = currentTarget
    // The duration is NaN before the metadata and infinite for an endless stream; neither can be
    // drawn as progress.
    if (viewer.status !== 'video' || !url || !Number.isFinite(duration)) return
    const [position, length] = [currentTime, duration].map((time) => Math.round(time * 1000))
    setClock({ url, positionMs: position, durationMs: length })
  }

  // Shared by `audio` and `video`. The state setter serves as the ref because it stays the same
  // between renders, so React doesn't detach and attach the element each time.
  const handlers = {
    src: url,
    ref: setMedia,
    onLoadedData: ({ currentTarget }: { currentTarget: HTMLMediaElement }) =>
      record('loaded', currentTarget),
    onPlaying: ({ currentTarget }: { currentTarget: HTMLMediaElement }) =>
      record('playing', currentTarget),
    onError: ({ currentTarget }: { currentTarget: HTMLMediaElement }) => {
      // A player that is put away has no source, and says so.
      if (currentTarget.hasAttribute('src')) fail('error', currentTarget)
    },
    onEnded: () => void execute({ action: 'set-playing', playing: false }),
    onTimeUpdate: tick,
    onLoadedMetadata: tick,
  }

  // A playing voice needs just its element; one that is still loading renders nothing. The key
  // gives another URL a fresh element.
  if (!hasOverlay) {
    return viewer.status === 'voice' && <audio key={url} {...handlers} />
  }
  if (!host) return null

  function shown(): VisualState {
    const { assetId, navigation } = viewer
    // A voice gets this far only after it has failed. Keeping `navigation` leaves the way to the
    // neighbours open.
    if (hasFailed || viewer.status === 'voice') {
      return { status: 'failed', assetId, navigation, error: { code: 'ERR_PREVIEW_FAILED' } }
    }
    if (viewer.status !== 'video' || !clock || clock.url !== url) return viewer
    const { positionMs, durationMs } = clock
    return { ...viewer, positionMs, durationMs }
  }

  function labels(): typeof LABELS {
    // While the file is being fetched, the loading label also tells the bytes that are done and
    // the total.
    if (download?.status !== 'downloading' || viewer.status !== 'loading') return LABELS
    const done = formatBytes(download.completedBytes)
    const loading = `${LABELS.downloading} ${done} / ${formatBytes(download.totalBytes)}`
    return { ...LABELS, loading }
  }

  const film: ReactNode = <video key={url} {...handlers} preload="auto" playsInline />
  return createPortal(
    <MessageMediaViewer
      snapshot={shown()}
      asset={asset}
      download={download}
      active={active}
      labels={labels()}
      onCommand={execute}
      onSeekAndPlay={(assetId, position) => void seekAndPlay(assetId, position)}
      onDecodeError={() => setFailedUrl(url)}
      videoSurface={film}
    />,
    host,
  )
}
