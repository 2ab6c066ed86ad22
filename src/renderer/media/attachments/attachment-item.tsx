import { shellAsset } from '@quorl/ui-shared/assets'
import { formatFileNameForDisplay } from '@quorl/ui-shared/formatters'
import { useState } from 'react'
import type { ChatFileAsset } from '../../../bridge/chat/index.ts'
import { Picture } from '../../product-ui/index.ts'
import { attachmentText, formatSize } from './attachment-text.ts'

interface AttachmentItemProps {
  item: ChatFileAsset
  /** It has no name of its own. */
  clipboardImage: boolean
}

/** One of the files that are about to be sent. */
export function AttachmentItem({ item, clipboardImage }: AttachmentItemProps) {
  const { id: attachmentId, name, bytes, sendAs, displayUrl } = item
  const [failedUrl, setFailedUrl] = useState<string>()
  const hasPreview = sendAs !== 'file' && displayUrl && displayUrl !== failedUrl

  function fail(): void {
    const code = 'ERR_THUMBNAIL_UNAVAILABLE'
    console.warn('[attachment-preview] thumbnail_failed', { code, attachmentId })
    setFailedUrl(displayUrl)
  }

  return (
    <li className="attachment-item">
      <span className="attachment-preview">
        {!hasPreview && <Picture {...shellAsset('attachmentFile')} />}
        {hasPreview && sendAs === 'image' && (
          <img src={displayUrl} alt="" draggable={false} onError={fail} />
        )}
        {hasPreview && sendAs === 'video' && (
          <video src={displayUrl} preload="metadata" muted playsInline onError={fail} />
        )}
      </span>
      <div>
        <p title={name} data-lines="one">
          {clipboardImage ? attachmentText.clipboardImage : formatFileNameForDisplay(name)}
        </p>
        <small>{clipboardImage ? attachmentText.sendAsImage : formatSize(bytes)}</small>
      </div>
    </li>
  )
}
