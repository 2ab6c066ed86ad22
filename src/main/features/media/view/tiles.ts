import { createSerialQueue } from '@quorl/app-core/lib'
import type { AttachmentMedia } from '../../../account/attachments/index.ts'
import type { CreateMessageBody } from '../../chat/index.ts'
import type { ChatFiles } from '../files/chat-files.ts'
import { isVisual, type MediaAsset } from './media-assets.ts'

type Thread = Pick<Parameters<CreateMessageBody>[0], 'scope' | 'window'>

type TiledAsset = Pick<MediaAsset, 'item' | 'kind'>

interface Tile {
  readonly url: string
  uses: number
  end(): void
}

/** So many small pictures are fetched and scaled at once, however many an album has. */
const LANES = 4

/** The small pictures of a chat's messages. One that several rows show has one URL. */
export function createTiles(files: Pick<ChatFiles, 'messageThumbnail'>, thread: Thread) {
  const tiles = new Map<string, Tile>()
  const lanes = Array.from({ length: LANES }, createSerialQueue)
  let next = 0

  /** Gives nothing where there is no picture. The page asks for its bytes when it comes in sight. */
  return (media: AttachmentMedia, asset: TiledAsset, uri: string | undefined) => {
    if (!isVisual(asset)) return
    const ending = new AbortController()
    const picture = media.thumbnail(asset.item, uri, asset.kind === 'video', ending.signal)
    if (!picture) return
    const { name, mime } = picture
    const lane = lanes[next++ % LANES]
    const read = () => lane(picture.read)
    let tile = tiles.get(name)
    if (!tile) {
      const { scope, window } = thread
      const grant = files.messageThumbnail(window.id, scope.session, mime, read)
      tile = {
        url: grant.url,
        uses: 0,
        end() {
          ending.abort()
          grant.release()
        },
      }
      tiles.set(name, tile)
    }
    const used = tile
    used.uses++
    return {
      url: used.url,
      release(): void {
        used.uses--
        if (used.uses > 0) return
        tiles.delete(name)
        used.end()
      },
    }
  }
}
