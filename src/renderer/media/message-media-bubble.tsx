import { mediaPreviewSize } from '@quorl/ui-shared/formatters'
import { type MouseEvent, type ReactNode, useState } from 'react'
import type { ChatAsset } from '../../bridge/chat/index.ts'
import { formatVideoTime } from '../../bridge/media/index.ts'
import { type BubbleProps, hasFailed, LongText, MessageMeta, t } from '../chat/index.ts'
import { isSecondClick } from '../product-ui/index.ts'
import { formatUpload } from './media-text.ts'
import {
  type Downloads,
  type MediaTransfer,
  mediaTransfer,
  useDownloads,
} from './media-transfer.ts'
import { MediaTransferMask } from './media-transfer-mask.tsx'
import { PlayGlyph } from './play-glyph.tsx'
import './message-media-bubble.css'

const WIDTH = 240
const FALLBACK_HEIGHT = 160
/** However narrow or flat a picture is, its controls lie on it. */
const LEAST = { width: 112, height: 72 }

/** More than anybody sends. The rest of a stranger's album can be reached in the viewer. */
const MOST_TILES = 100

export function durationLabel({ durationMs }: Pick<ChatAsset, 'durationMs'>): string | undefined {
  if (durationMs === undefined) return
  return formatVideoTime(Math.floor(durationMs / 1000)).replace(/^0/, '')
}

type Chat = BubbleProps['chat']

/** A press beside the disc doesn't end a download. */
function activate(chat: Chat, assetId: string, transfer: MediaTransfer, event: MouseEvent): void {
  if (transfer.status !== 'downloading') {
    void chat.thread.execute({ action: 'download', assetId, intent: 'background' })
    return
  }
  const isByKey = event.detail === 0
  if (isByKey || (event.target as Element).closest('.transfer-disc')) {
    void chat.thread.execute({ action: 'cancel-download', assetId })
  }
}

interface TileProps {
  chat: Chat
  asset: ChatAsset
  isVideo: boolean
  transfer?: MediaTransfer
  /** It is fetched together with others. */
  disabled: boolean
}

function Tile({ chat, asset, isVideo, transfer, disabled }: TileProps) {
  const { id, name, displayUrl } = asset
  const [failedUrl, setFailedUrl] = useState<string>()
  const action = transfer?.label ?? (isVideo ? t('播放') : undefined)
  const duration = isVideo && durationLabel(asset)
  return (
    <button
      type="button"
      className="media-tile"
      data-asset-id={id}
      aria-label={action ? `${action} · ${name}` : name}
      disabled={disabled}
      onClick={(event) => {
        if (isSecondClick(event)) return
        if (transfer) activate(chat, id, transfer, event)
        else void chat.thread.execute({ action: 'preview', assetId: id })
      }}
    >
      {displayUrl && displayUrl !== failedUrl && (
        <img
          src={displayUrl}
          alt=""
          loading="lazy"
          draggable={false}
          onError={() => setFailedUrl(displayUrl)}
        />
      )}
      {isVideo && !transfer && (
        <span className="media-play">
          <PlayGlyph size={20} />
        </span>
      )}
      {duration && <span className="media-duration">{duration}</span>}
      {transfer && <MediaTransferMask {...transfer} />}
    </button>
  )
}

type Visual = BubbleProps<'image' | 'video' | 'album'>

const isFilm = ({ body }: Visual['message'], { mime }: ChatAsset): boolean =>
  body.kind === 'video' || (body.kind === 'album' && mime.startsWith('video/'))

/** Pictures and films. */
export function MessageMediaBubble({ chat, message }: Visual) {
  const { body, fromMe, status, upload } = message
  const { caption } = body
  const all = body.kind === 'album' ? body.images : [body.asset]
  const assets = all.slice(0, MOST_TILES)
  const downloads = useDownloads(chat, all)
  // What is still to be sent is here.
  const isLeaving = fromMe && (status === 'sending' || status === 'failed')
  const missing = (some: readonly ChatAsset[], states: Downloads = downloads) =>
    isLeaving ? undefined : mediaTransfer(some, states)
  const isGrouped = all.length > 1 && all.every(({ mime }) => mime.startsWith('image/'))
  const whole = isGrouped ? missing(all) : undefined
  const [first] = assets
  const fitted = mediaPreviewSize(first.width, first.height, WIDTH, FALLBACK_HEIGHT)
  const width = Math.max(fitted.width, LEAST.width)
  const height = Math.max(fitted.height, LEAST.height)
  const isSingle = assets.length === 1
  const label = status === 'sending' && upload ? formatUpload(upload.ratio) : undefined
  const meta: ReactNode = <MessageMeta chat={chat} message={message} label={label} />

  return (
    // biome-ignore lint/a11y/useSemanticElements: a field set is for what is filled in
    <div
      role="group"
      className="media-body"
      aria-label={t(body.kind === 'album' ? '相册' : body.kind === 'video' ? '视频' : '图片')}
      data-captioned={caption !== undefined}
      style={{ inlineSize: isSingle ? width : WIDTH }}
    >
      <div
        className="media-tiles"
        data-single={isSingle}
        style={isSingle ? { aspectRatio: `${width} / ${height}` } : undefined}
      >
        {assets.map((asset) => (
          <Tile
            key={asset.id}
            chat={chat}
            asset={asset}
            isVideo={isFilm(message, asset)}
            transfer={isGrouped ? undefined : missing([asset])}
            disabled={whole !== undefined}
          />
        ))}
        {whole && (
          <button
            type="button"
            className="media-album"
            aria-label={`${whole.label} · ${t('相册')}`}
            onClick={(event) => !isSecondClick(event) && activate(chat, first.id, whole, event)}
          >
            <MediaTransferMask {...whole} />
          </button>
        )}
        {caption === undefined && (
          <span className="media-meta" data-failed={hasFailed(message)}>
            {meta}
          </span>
        )}
      </div>
      {caption !== undefined && (
        <div className="media-caption">
          <LongText text={caption} meta={meta} />
        </div>
      )}
    </div>
  )
}
