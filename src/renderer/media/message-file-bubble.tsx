import { shellAsset } from '@quorl/ui-shared/assets'
import {
  formatBytes,
  formatFileNameForDisplay,
  splitFileNameDisplay,
} from '@quorl/ui-shared/formatters'
import type { MouseEvent, ReactNode } from 'react'
import type { AssetDownload } from '../../bridge/chat/index.ts'
import { type BubbleProps, LongText, MessageMeta, t } from '../chat/index.ts'
import { IconButton, isSecondClick, Picture } from '../product-ui/index.ts'
import { fileText, formatUpload } from './media-text.ts'
import { useDownloads } from './media-transfer.ts'
import './message-file-bubble.css'

type File = BubbleProps<'file'>['message']

type FileTransferState =
  { readonly status: 'not-downloaded' | 'uploading' | 'send-failed' } | AssetDownload

/** What is under way with a message's file, or what can be done with it. */
function projectFileMessage({ fromMe, status }: File, download?: AssetDownload): FileTransferState {
  if (fromMe && status === 'failed') return { status: 'send-failed' }
  if (fromMe && status === 'sending') return { status: 'uploading' }
  return download ?? { status: 'not-downloaded' }
}

function FileName({ name }: { name: string }) {
  const { stem, qualifier, extension } = splitFileNameDisplay(name)
  return (
    <bdi className="file-name" dir="auto" title={name}>
      <span>{stem}</span>
      <span>{qualifier}</span>
      <span>{extension}</span>
    </bdi>
  )
}

/** A file, with what can be done about it. */
export function MessageFileBubble({ chat, message }: BubbleProps<'file'>) {
  const { id: messageId, body, upload, actions } = message
  const { asset, caption } = body
  const { id: assetId, bytes } = asset
  const { execute, retry } = chat.thread
  const state = projectFileMessage(message, useDownloads(chat, [asset])[assetId])
  const { status } = state
  const name = formatFileNameForDisplay(asset.name)
  const isFailed = status === 'failed' || status === 'send-failed'
  const isLeaving = status === 'uploading' || status === 'send-failed'
  const open = () => void execute({ action: 'download', assetId, intent: 'open' })

  function transferText(): ReactNode {
    if (status === 'downloading') {
      return `${formatBytes(state.completedBytes)} / ${formatBytes(state.totalBytes)}`
    }
    if (status === 'uploading') return formatUpload(upload?.ratio)
    if (!isFailed) return formatBytes(bytes)
    const isOwn = status === 'send-failed'
    return (
      <>
        {isOwn ? t('发送失败') : fileText.downloadFailed}
        {' · '}
        <button type="button" onClick={isOwn ? () => void retry(messageId) : open}>
          {isOwn ? t('重试') : fileText.retryDownload}
        </button>
      </>
    )
  }

  function openMenu({ currentTarget }: MouseEvent): void {
    const { left, right, top, bottom } = currentTarget.getBoundingClientRect()
    chat.openMenu(messageId, { kind: 'rect', left, right, top, bottom, align: 'left' })
  }

  return (
    <div className="file-body">
      <div className="file-row">
        {(status === 'not-downloaded' || status === 'downloaded') && (
          <button
            type="button"
            className="file-open"
            data-asset-id={assetId}
            aria-label={`${t(status === 'downloaded' ? '打开' : '下载')}: ${name}`}
            onClick={(event) => !isSecondClick(event) && open()}
          />
        )}
        <span className="file-icon" data-failed={isFailed} aria-hidden>
          {isFailed ? '!' : <Picture {...shellAsset('fileMessageDocument')} />}
        </span>
        <span className="file-facts">
          <FileName name={name} />
          <span className="file-transfer" data-failed={isFailed}>
            <span>{transferText()}</span>
            {!isLeaving && <MessageMeta chat={chat} message={message} />}
          </span>
        </span>
        {status === 'not-downloaded' && <Picture {...shellAsset('fileMessageDownload')} />}
        {status === 'downloading' && (
          <IconButton
            className="file-cancel"
            size={20}
            icon={shellAsset('fileMessageCancel')}
            label={fileText.cancelDownload}
            onClick={() => void execute({ action: 'cancel-download', assetId })}
          />
        )}
      </div>
      {caption !== undefined && (
        <div className="file-caption">
          <LongText text={caption} />
        </div>
      )}
      {actions.length > 0 && (
        <IconButton
          className="file-more"
          icon={shellAsset('more')}
          label={t('更多')}
          aria-haspopup="menu"
          onClick={openMenu}
        />
      )}
    </div>
  )
}
