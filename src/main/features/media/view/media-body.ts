import type { ChatMessage } from '@quorl/app-core/domains/message'
import type { ChatAsset, MessageBody, UploadProgress } from '../../../../bridge/chat/index.ts'
import { type CreateMessageBody, excerpt } from '../../chat/index.ts'
import type { ChatFiles } from '../files/chat-files.ts'
import { localFilesOf } from './local-files.ts'
import { assetsIn, assetsOf, isVisual, type MediaAsset } from './media-assets.ts'
import { createTiles } from './tiles.ts'

/** What files are called. A stranger's name may be as long as a book, and the page lays it all out. */
const LONGEST_NAME = 200
const KEPT_END = 60

function shownName(name: string): string {
  if (name.length <= LONGEST_NAME) return name
  return `${name.slice(0, LONGEST_NAME - KEPT_END)}…${name.slice(-KEPT_END)}`.toWellFormed()
}

function uploadOf(
  { fromMe, status, progress: ratio = 0 }: ChatMessage,
  assets: readonly MediaAsset[],
): UploadProgress | undefined {
  if (!fromMe || (status !== 'sending' && status !== 'failed')) return
  const totalBytes = assets.reduce((sum, { bytes }) => sum + bytes, 0)
  return { completedBytes: Math.round(ratio * totalBytes), totalBytes, ratio }
}

function bodyOf(kind: MediaAsset['kind'], shown: readonly ChatAsset[], words = ''): MessageBody {
  const caption = words === '' ? {} : { caption: words }
  const [asset] = shown
  if (kind === 'voice') return { kind, asset }
  if (kind !== 'file' && shown.length > 1) return { kind: 'album', images: shown, ...caption }
  return { kind, asset, ...caption }
}

/** A message that is a picture, a film, several of them, a voice or a file. */
export const createMediaBody =
  (files: Pick<ChatFiles, 'messageThumbnail'>): CreateMessageBody =>
  (thread) => {
    const { data } = thread
    const tileOf = createTiles(files, thread)

    return (row, { media: frame }) => {
      if (!frame) return
      const { attachmentMedia: media } = data
      const message = data.messageNames.shownAs(row.id)
      const assets = assetsIn(row, message, frame)
      const tiles = assets.map((asset) => media && tileOf(media, asset, asset.uri))
      const shown = assets.map(({ id, item, name, bytes }, index): ChatAsset => {
        const { mime, w: width, h: height, durationMs } = item
        const displayUrl = tiles[index]?.url
        return {
          ...{ id, name: shownName(name), mime: excerpt(mime), bytes },
          ...{ width, height, durationMs, displayUrl },
        }
      })
      const upload = uploadOf(row, assets)

      // Once a picture is here, it looks better than the tile that came with its message.
      const local = media && localFilesOf(media)
      const seen = local?.version()
      const awaited = local
        ? assetsOf(row, message).filter((own) => isVisual(own) && !local.has(own))
        : []

      return {
        body: bodyOf(frame.mediaType, shown, frame.caption),
        ...(upload && { upload }),
        isStale: () =>
          tiles.some((tile) => tile?.isStale()) ||
          (awaited.length > 0 &&
            local?.version() !== seen &&
            awaited.some((own) => local?.has(own))),
        release() {
          for (const tile of tiles) tile?.release()
        },
      }
    }
  }
