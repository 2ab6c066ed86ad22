/*
 * Draws the button that stands in for a picture or film, and lets the state of the download settle
 * what it says and what a press does. `maskOf` turns that state into a mask, or into nothing once
 * the file is downloaded. `ViewerThumbnail` takes its label and command from the mask, and without
 * one falls back to previewing the asset.
 */
import { formatBytes } from '@quorl/ui-shared/formatters'
import type { ThreadCommand } from '../../../bridge/chat/index.ts'
import { formatProgress, type MediaTransfer } from '../media-transfer.ts'
import { MediaTransferMask } from '../media-transfer-mask.tsx'
import type { Download, OnCommand, ViewerAsset } from './viewer-asset.ts'
import type { ViewerLabels } from './viewer-text.ts'

interface ViewerThumbnailProps {
  asset?: ViewerAsset
  download: Download
  labels: ViewerLabels
  assetId: string
  onCommand: OnCommand
}

/**
 * The command travels with the label, so that what the button says and what it sends can't come
 * apart.
 */
type Mask = MediaTransfer & { readonly command: ThreadCommand }

function maskOf({ asset, download, labels, assetId }: ViewerThumbnailProps): Mask | undefined {
  const command = { action: 'download', assetId, intent: 'open' } as const
  switch (download?.status) {
    case 'downloaded':
      return
    case 'failed':
      return { status: 'failed', label: labels.retry, detail: labels.retry, command }
    case 'downloading':
      return {
        status: 'downloading',
        label: labels.cancelDownload,
        detail: formatProgress(download.completedBytes, download.totalBytes),
        command: { action: 'cancel-download', assetId },
      }
    // Also reached while `download` is undefined: an asset with no known download is offered for
    // downloading.
    default: {
      const detail = formatBytes(asset?.bytes)
      return { status: 'not-downloaded', label: labels.download, detail, command }
    }
  }
}

/** Stands for a picture or film that isn't here yet. */
export function ViewerThumbnail(props: ViewerThumbnailProps) {
  const { asset, labels, assetId, onCommand } = props
  const mask = maskOf(props)
  const label = mask?.label ?? (asset?.kind === 'video' ? labels.play : labels.preview)
  return (
    <button
      type="button"
      className="viewer-thumbnail"
      aria-label={label}
      onClick={() => void onCommand(mask?.command ?? { action: 'preview', assetId })}
    >
      {asset?.thumbnailUrl && <img src={asset.thumbnailUrl} alt="" draggable={false} />}
      {mask ? <MediaTransferMask {...mask} /> : <span className="viewer-pill">{label}</span>}
    </button>
  )
}
