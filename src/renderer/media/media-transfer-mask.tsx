import { shellAsset } from '@quorl/ui-shared/assets'
import { FailBang } from '@quorl/ui-shared/components'
import { Picture } from '../product-ui/index.ts'
import type { MediaTransfer } from './media-transfer.ts'
import './media-transfer-mask.css'

/** Lies over a picture whose file is not here yet. */
export const MediaTransferMask = ({ status, detail }: Omit<MediaTransfer, 'label'>) => (
  <span className="transfer-mask" data-status={status}>
    <span className="transfer-disc" aria-hidden>
      {status === 'failed' ? (
        <FailBang h={18} />
      ) : (
        <Picture
          {...shellAsset(status === 'downloading' ? 'mediaCancelDownload' : 'mediaDownload')}
        />
      )}
    </span>
    <span aria-hidden={status === 'failed'}>{detail}</span>
  </span>
)
