/*
 * Finds the message that holds an asset and turns it into what the viewer says of it: name,
 * sender, time, size and kind. The types beside it are shared by the viewer's components.
 */
import type { AssetDownload, ThreadCommand } from '../../../bridge/chat/index.ts'
import { formatBubbleTime, isMessage, type ThreadPage, t } from '../../chat/index.ts'

/** What the viewer says of the file that it shows. */
export interface ViewerAsset {
  readonly name: string
  readonly sender: string
  readonly time: string
  readonly thumbnailUrl?: string
  readonly bytes: number
  readonly kind?: 'image' | 'video'
}

/** Tells whether the command was taken. */
export type OnCommand = (command: ThreadCommand) => Promise<boolean>

export type Download = AssetDownload | undefined

/** The file among the loaded messages, and whether it is a voice. */
export function matchViewerAsset({ messages, header }: ThreadPage, assetId: string) {
  // Messages that aren't ready count as none, so the result is undefined, just as for an id that
  // isn't found.
  const rows = messages.status === 'ready' ? messages.value : []
  for (const row of rows) {
    if (!isMessage(row)) continue
    const { body, fromMe, author, timestamp } = row
    // An album offers several files, other bodies one or none.
    const assets = body.kind === 'album' ? body.images : 'asset' in body ? [body.asset] : []
    const asset = assets.find(({ id }) => id === assetId)
    if (!asset) continue
    // Within an album the mime type tells films from pictures.
    const isFilm = body.kind === 'video' || asset.mime.startsWith('video/')
    const isVisual = body.kind === 'album' || body.kind === 'image' || body.kind === 'video'
    // Undefined without an author, which leaves the choice between the user and the chat's name.
    const inGroup = author && (author.kind === 'member' ? author.name : author.code)
    const shown: ViewerAsset = {
      name: asset.name,
      sender: inGroup ?? (fromMe ? t('我') : header.name),
      time: formatBubbleTime(timestamp),
      thumbnailUrl: asset.displayUrl,
      bytes: asset.bytes,
      ...(isVisual && { kind: isFilm ? 'video' : 'image' }),
    }
    return { asset: shown, isVoice: body.kind === 'voice' }
  }
}
