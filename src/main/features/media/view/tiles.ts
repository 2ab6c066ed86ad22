import { createSerialQueue } from '@quorl/app-core/lib'
import type { AttachmentMedia } from '../../../account/attachments/index.ts'
import type { CreateMessageBody } from '../../chat/index.ts'
import type { ChatFiles } from '../files/chat-files.ts'
import { isVisual, type MediaAsset } from './media-assets.ts'

type Chat = Parameters<CreateMessageBody>[0]
type Thread = Pick<Chat, 'data' | 'scope' | 'window'> & Partial<Pick<Chat, 'notify'>>

type TiledAsset = Pick<MediaAsset, 'item' | 'kind'>

interface Tile {
  readonly url: string
  uses: number
  hasFailed: boolean
  /** Whether another try may help: the connection was gone then or later, or a while has passed. */
  isDue: boolean
  end(): void
}

/** So many small pictures are fetched and scaled at once, however many an album has. */
const LANES = 4

/**
 * A picture that has failed is tried again after each of these. By then, what was busy may have time
 * for it. The last one is longer than pictures are left alone that were too slow to open.
 */
const LATER_MS = [5_000, 60_000, 11 * 60_000]

/**
 * The small pictures of a chat's messages. One that several rows show has one URL. Without `notify`, none
 * is tried again by itself, and whoever asks for one that has failed gets another URL.
 */
export function createTiles(files: Pick<ChatFiles, 'messageThumbnail'>, thread: Thread) {
  const { data, notify } = thread
  const tiles = new Map<string, Tile>()
  const laterTries = new Map<string, number>()
  const lanes = Array.from({ length: LANES }, createSerialQueue)
  const isAway = () => data.connection() !== 'connected'
  let next = 0

  /** The page asks for no address twice: to be tried again, the picture needs another one. */
  function isStale(tile: Tile): boolean {
    if (!tile.hasFailed) return false
    tile.isDue ||= isAway()
    return tile.isDue && !isAway()
  }

  /** Gives nothing where there is no picture. The page asks for its bytes when it comes in sight. */
  return (media: AttachmentMedia, asset: TiledAsset, uri: string | undefined) => {
    if (!isVisual(asset)) return
    const ending = new AbortController()
    const picture = media.thumbnail(asset.item, uri, asset.kind === 'video', ending.signal)
    if (!picture) return
    const { name, mime } = picture
    let tile = tiles.get(name)
    if (!tile || (notify ? isStale(tile) : tile.hasFailed)) {
      const { scope, window } = thread
      const lane = lanes[next++ % LANES]
      let later: NodeJS.Timeout | undefined
      function tryLater(): void {
        const tries = laterTries.get(name) ?? 0
        if (!notify || later || ending.signal.aborted || tries === LATER_MS.length) return
        later = setTimeout(() => {
          laterTries.set(name, tries + 1)
          made.isDue = true
          notify()
        }, LATER_MS[tries])
      }
      const read = () =>
        lane(picture.read).catch((error) => {
          made.hasFailed = true
          made.isDue ||= isAway()
          tryLater()
          throw error
        })
      const grant = files.messageThumbnail(window.id, scope.session, mime, read)
      const made: Tile = {
        url: grant.url,
        uses: 0,
        hasFailed: false,
        isDue: false,
        end() {
          clearTimeout(later)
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
      isStale: () => isStale(used),
      release(): void {
        used.uses--
        if (used.uses > 0) return
        if (tiles.get(name) === used) tiles.delete(name)
        used.end()
      },
    }
  }
}
