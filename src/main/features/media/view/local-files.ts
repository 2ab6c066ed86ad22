import type { MediaItem } from '@quorl/app-core/domains/message'
import type { AttachmentMedia } from '../../../account/attachments/index.ts'
import type { MediaAsset } from './media-assets.ts'

export type LocalFiles = ReturnType<typeof createLocalFiles>

function createLocalFiles(media: AttachmentMedia) {
  let found = new WeakSet<MediaItem>()
  let missing = new WeakSet<MediaItem>()
  let version = 0

  const lookFor = ({ item, kind, uri }: MediaAsset) => media.cachedPath(item, kind, uri)

  /** Something was downloaded, which may be in several messages. */
  function changed(): void {
    missing = new WeakSet()
    version++
  }

  return {
    changed,

    /** For whoever needs the file now. */
    pathOf(asset: MediaAsset): string | undefined {
      const path = lookFor(asset)
      // It may have come although its download was cancelled.
      if (path !== undefined && missing.has(asset.item)) changed()
      return path
    },

    /** Another one whenever the answers may be others. */
    version: (): number => version,

    /** Every key press asks this of every file, so the disk is looked at once. */
    has(asset: MediaAsset): boolean {
      const { item } = asset
      if (found.has(item)) return true
      if (missing.has(item)) return false
      const isThere = lookFor(asset) !== undefined
      const known = isThere ? found : missing
      known.add(item)
      return isThere
    },

    /** A file has turned out to be gone or damaged, which the others may be as well. */
    lookAgain(): void {
      found = new WeakSet()
      version++
    },
  }
}

const known = new WeakMap<AttachmentMedia, LocalFiles>()

/** Which files are on this device. All open chats of an account share the answer. */
export function localFilesOf(media: AttachmentMedia): LocalFiles {
  const files = known.get(media) ?? createLocalFiles(media)
  known.set(media, files)
  return files
}
