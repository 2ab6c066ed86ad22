import { createSerialQueue } from '@quorl/app-core/lib'
import type { AttachmentMedia } from '../../../account/attachments/index.ts'
import type { CreateMessageBody } from '../../chat/index.ts'
import type { ChatFiles } from '../files/chat-files.ts'
import { isVisual, type MediaAsset } from './media-assets.ts'

type Thread = Pick<Parameters<CreateMessageBody>[0], 'data' | 'scope' | 'window'>

type TiledAsset = Pick<MediaAsset, 'item' | 'kind'>

interface Tile {
  readonly url: string
  uses: number
  hasFailed: boolean
  /** Whether the connection was gone then, or later. */
  wasAway: boolean
  end(): void
}

/** So many small pictures are fetched and scaled at once, however many an album has. */
const LANES = 4

/** The small pictures of a chat's messages. One that several rows show has one URL. */
export function createTiles(files: Pick<ChatFiles, 'messageThumbnail'>, thread: Thread) {
  const { data } = thread
  const tiles = new Map<string, Tile>()
  const lanes = Array.from({ length: LANES }, createSerialQueue)
  const isAway = () => data.connection() !== 'connected'
  let next = 0

  /** Gives nothing where there is no picture. The page asks for its bytes when it comes in sight. */
  return (media: AttachmentMedia, asset: TiledAsset, uri: string | undefined) => {
    if (!isVisual(asset)) return
    const ending = new AbortController()
    const picture = media.thumbnail(asset.item, uri, asset.kind === 'video', ending.signal)
    if (!picture) return
    const { name, mime } = picture
    let tile = tiles.get(name)
    if (!tile) {
      const { scope, window } = thread
      const lane = lanes[next++ % LANES]
      const read = () =>
        lane(picture.read).catch((error) => {
          made.hasFailed = true
          made.wasAway = isAway()
          if (tiles.get(name) === made) tiles.delete(name)
          throw error
        })
      const grant = files.messageThumbnail(window.id, scope.session, mime, read)
      const made: Tile = {
        url: grant.url,
        uses: 0,
        hasFailed: false,
        wasAway: false,
        end() {
          ending.abort()
          grant.release()
        },
      }
      tile = made
      tiles.set(name, tile)
    }
    const used = tile
    used.uses++
    return {
      url: used.url,
      /** The page asks for no address twice: after an outage the picture needs another one. */
      isStale(): boolean {
        if (!used.hasFailed) return false
        used.wasAway ||= isAway()
        return used.wasAway && !isAway()
      },
      release(): void {
        used.uses--
        if (used.uses > 0) return
        if (tiles.get(name) === used) tiles.delete(name)
        used.end()
      },
    }
  }
}
