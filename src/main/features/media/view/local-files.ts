import type { AttachmentMedia } from '../../../account/attachments/index.ts'
import type { MediaAsset } from './media-assets.ts'

export type LocalFiles = ReturnType<typeof createLocalFiles>

function createLocalFiles(media: AttachmentMedia) {
  let found = new WeakSet<MediaAsset>()
  let missing = new WeakSet<MediaAsset>()
  let version = 0

  const pathOf = ({ item, kind, uri }: MediaAsset) => media.cachedPath(item, kind, uri)

  return {
    pathOf,

    /** Another one whenever the answers may be others. */
    version: (): number => version,

    /** Every key press asks this of every file, so the disk is looked at once. */
    has(asset: MediaAsset): boolean {
      if (found.has(asset)) return true
      if (missing.has(asset)) return false
      const isThere = pathOf(asset) !== undefined
      const known = isThere ? found : missing
      known.add(asset)
      return isThere
    },

    /** Something was downloaded, which may be in several messages. */
    changed(): void {
      missing = new WeakSet()
      version++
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
