/*
 * Draws the overlay for a picture or film: its body, a header with title and buttons, and arrows
 * to the neighbouring files. The snapshot's status picks the body, while asset and download only
 * add what is known of the file, and either may be missing. Buttons and keys change nothing here
 * directly; they send commands through onCommand, and the outcome comes back as a new snapshot.
 * The focus moves into the overlay on opening and is handed back after it closes.
 */
import { PrimaryButton } from '@quorl/ui-shared/components'
import { R } from '@quorl/ui-shared/theme'
import { type KeyboardEvent, type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react'
import type { ViewerState } from '../../../bridge/chat/index.ts'
import { focusIfLost, waitingText } from '../../product-ui/index.ts'
import { MessageImageViewer } from './message-image-viewer.tsx'
import { MessageVideoViewer } from './message-video-viewer.tsx'
import type { Download, OnCommand, ViewerAsset } from './viewer-asset.ts'
import { ViewerIcon } from './viewer-icon.tsx'
import type { ViewerLabels } from './viewer-text.ts'
import { ViewerThumbnail } from './viewer-thumbnail.tsx'
import './message-media-viewer.css'

/**
 * Leaves out the two states that have no overlay, so that each remaining one can be given a body.
 */
export type VisualState = Exclude<ViewerState, { status: 'closed' | 'voice' }>

interface MessageMediaViewerProps {
  snapshot: VisualState
  /** Missing where the message is not among the loaded ones. */
  asset?: ViewerAsset
  download: Download
  /** The window can be seen. */
  active: boolean
  labels: ViewerLabels
  onCommand: OnCommand
  onSeekAndPlay: (assetId: string, positionMs: number) => void
  onDecodeError: () => void
  videoSurface: ReactNode
}

/**
 * The class of the root element below. The dialog in chat-viewer.tsx names the same selector for
 * its initial focus, so a rename has to reach both.
 */
const OVERLAY = '.media-viewer'

const tileOf = (assetId: string) =>
  document.querySelector<HTMLElement>(`.message [data-asset-id="${CSS.escape(assetId)}"]`)

/** Gives the focus back to where the user came from, unless another viewer has taken over. */
function useFocus(assetId: string) {
  const overlay = useRef<HTMLDivElement>(null)
  // Keeps the asset that the viewer was opened with. Stepping to another file doesn't change it,
  // so the focus can return to the tile where the user began.
  const first = useRef(assetId)

  useLayoutEffect(() => {
    const { activeElement } = document
    // When the body is the active element, nothing in particular had the focus, and the tile is
    // looked up instead.
    const opener = activeElement === document.body ? undefined : activeElement
    // The check waits for a microtask so that, when one viewer replaces another in the same
    // commit, the new overlay is already in the document and keeps the focus.
    return () =>
      queueMicrotask(() => {
        if (document.querySelector(OVERLAY)) return
        // The opener may have been removed from the page meanwhile; the tile is then found by its
        // asset id, if it is drawn at all.
        const target = opener?.isConnected ? opener : tileOf(first.current)
        if (target instanceof HTMLElement) target.focus({ preventScroll: true })
      })
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each asset takes the focus anew
  useLayoutEffect(() => overlay.current?.focus({ preventScroll: true }), [assetId])
  // A picture takes the place of the button that has fetched it.
  useLayoutEffect(() => focusIfLost(OVERLAY))
  return overlay
}

const ViewerButton = ({
  label,
  onPress,
  disabled,
}: {
  label: string
  onPress: () => void
  disabled?: boolean
}) => (
  <PrimaryButton
    label={label}
    height={36}
    radius={R.sm}
    fontSize={14}
    style={{ inlineSize: 160 }}
    disabled={disabled}
    onPress={onPress}
  />
)

/** A picture or film over the whole window, or what is known of it until it is here. */
export function MessageMediaViewer({
  snapshot,
  asset,
  download,
  active,
  labels,
  onCommand,
  onSeekAndPlay,
  onDecodeError,
  videoSurface,
}: MessageMediaViewerProps) {
  const titleId = useId()
  const { assetId, status, navigation } = snapshot
  const overlay = useFocus(assetId)
  const [isRetrying, setIsRetrying] = useState(false)
  const isReady = status === 'image' || status === 'video'
  // A visual file that is still loading shows its thumbnail as soon as its download is under way,
  // and not just the waiting text.
  const isThumbnail =
    status === 'thumbnail' ||
    (status === 'loading' && asset?.kind !== undefined && download?.status === 'downloading')
  const hasFacts = isReady || isThumbnail
  // With facts at hand the sender is the title and the time stands below it; otherwise it is the
  // file name. The last step uses || so that an empty name also gives way to the general label.
  const title = (hasFacts ? (asset?.sender ?? asset?.name) : asset?.name) || labels.preview
  const isRefused = status === 'failed' || status === 'unsupported'
  // What can't be shown, as a picture that is too large, can still be of use elsewhere.
  const canSave = isReady || (status === 'failed' && download?.status === 'downloaded')
  // The index counts from zero: with a count of 3, index 2 has a previous file but no next one. An
  // inactive window has neither.
  const hasPrevious = active && navigation !== undefined && navigation.index > 0
  const hasNext = active && navigation !== undefined && navigation.index + 1 < navigation.count

  const close = () => void onCommand({ action: 'close-viewer' })
  const step = (direction: 'previous' | 'next') =>
    void onCommand({ action: 'step-media', direction })
  const saveAs = () => void onCommand({ action: 'save-as', assetId })

  // The button stays disabled until the command has been answered, so a second press can't send
  // another retry in between.
  async function retry(): Promise<void> {
    setIsRetrying(true)
    await onCommand({ action: 'retry-preview', assetId })
    setIsRetrying(false)
  }

  function press(event: KeyboardEvent): void {
    // The film's slider takes arrow keys for seeking and marks them as handled. They still bubble
    // up to here, and without this check they would step to another file too.
    if (event.defaultPrevented) return
    const { key } = event
    if (key === 'Escape') {
      event.preventDefault()
      event.stopPropagation()
      // Keeps Escape from native listeners further out, such as those on the document, once the
      // viewer has taken it.
      event.nativeEvent.stopPropagation()
      close()
    } else if (active && navigation && (key === 'ArrowLeft' || key === 'ArrowRight')) {
      // The arrow is taken even at either end, where there is nothing to step to, so that the
      // browser does nothing of its own with it.
      event.preventDefault()
      if (key === 'ArrowLeft' && hasPrevious) step('previous')
      if (key === 'ArrowRight' && hasNext) step('next')
    } else if (active && status === 'video' && key === ' ') {
      // Space already presses a focused button. Toggling here as well would undo what the play
      // button has just done.
      if ((event.target as Element).closest('button, input, [role="slider"]')) return
      event.preventDefault()
      void onCommand({ action: 'set-playing', playing: !snapshot.playing })
    }
  }

  function body(): ReactNode {
    if (status === 'image') {
      // The key makes a new viewer for each asset, so zoom, offset and measured size don't carry
      // over from the picture before.
      return (
        <MessageImageViewer
          key={assetId}
          displayUrl={snapshot.displayUrl}
          name={asset?.name ?? labels.image}
          onDecodeError={onDecodeError}
        />
      )
    }
    if (status === 'video') {
      // Keyed by asset too, so a drag or hidden controls don't pass on to the next film.
      return (
        <MessageVideoViewer
          key={assetId}
          assetId={assetId}
          playing={snapshot.playing}
          positionMs={snapshot.positionMs}
          durationMs={snapshot.durationMs}
          active={active}
          labels={labels}
          onCommand={onCommand}
          onSeekAndPlay={onSeekAndPlay}
        >
          {videoSurface}
        </MessageVideoViewer>
      )
    }
    if (isThumbnail) {
      return <ViewerThumbnail {...{ asset, download, labels, assetId, onCommand }} />
    }
    // Whatever is neither ready, a thumbnail nor refused is still awaited. The part below can
    // therefore tell its two cases apart by 'failed' alone.
    if (!isRefused) {
      return (
        <p role="status" className="viewer-notice">
          <span>{waitingText(labels.loading)}</span>
        </p>
      )
    }
    return (
      <div className="viewer-notice">
        <div role="status">
          <ViewerIcon name="viewerFile" />
          <strong>{status === 'failed' ? labels.failed : labels.unsupported}</strong>
          <p>{status === 'failed' ? labels.failedMessage : labels.unsupportedMessage}</p>
        </div>
        <footer>{status === 'failed' ? retryButton() : otherWays()}</footer>
      </div>
    )
  }

  const retryButton = () => (
    <ViewerButton label={labels.retry} disabled={isRetrying} onPress={() => void retry()} />
  )

  // Serves an unsupported file. The second button follows the download: it starts one, is disabled
  // while it runs, and then opens the file in another program.
  function otherWays(): ReactNode {
    const isHere = download?.status === 'downloaded'
    const isComing = download?.status === 'downloading'
    const label = isComing ? labels.downloading : labels.download
    return (
      <>
        <ViewerButton label={labels.saveAs} onPress={saveAs} />
        <ViewerButton
          label={isHere ? labels.openExternal : label}
          disabled={isComing}
          onPress={() =>
            void onCommand(
              isHere
                ? { action: 'open-external', assetId }
                : { action: 'download', assetId, intent: 'background' },
            )
          }
        />
      </>
    )
  }

  return (
    <div
      ref={overlay}
      role="dialog"
      aria-modal
      aria-labelledby={titleId}
      className="media-viewer"
      tabIndex={-1}
      onKeyDown={press}
    >
      {body()}
      <header>
        <div>
          <h2 id={titleId} data-lines="one">
            {title}
          </h2>
          {hasFacts && asset && <p>{asset.time}</p>}
          {isRefused && <p>{labels.file}</p>}
        </div>
        {canSave && (
          <button type="button" aria-label={labels.saveAs} title={labels.saveAs} onClick={saveAs}>
            <ViewerIcon name="viewerSave" />
          </button>
        )}
        <button type="button" aria-label={labels.close} title={labels.close} onClick={close}>
          <ViewerIcon name="viewerClose" />
        </button>
      </header>
      {navigation && (status === 'image' || navigation.count > 1) && (
        <>
          {(['previous', 'next'] as const).map((direction) => (
            <button
              key={direction}
              type="button"
              className="viewer-arrow"
              data-direction={direction}
              aria-label={labels[direction]}
              disabled={direction === 'previous' ? !hasPrevious : !hasNext}
              onClick={() => step(direction)}
            >
              <ViewerIcon name="viewerArrowBackground" />
              <ViewerIcon name="viewerPrevious" />
            </button>
          ))}
          {(status === 'image' || isThumbnail) && (
            <p className="viewer-count">
              {labels.imageCount(navigation.index + 1, navigation.count)}
            </p>
          )}
        </>
      )}
    </div>
  )
}
