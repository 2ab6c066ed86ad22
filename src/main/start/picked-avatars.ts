import type { AppCore } from '@quorl/app-core/api'
import {
  type AvatarPickers,
  createFormAvatars,
  createGroupAvatarHost,
  type StoredAvatars,
} from '../account/avatars/index.ts'
import type { FindData } from '../account/data/index.ts'
import type { DesktopOwner } from '../account/owner/index.ts'
import { DesktopSessionError } from '../desktop/session-error.ts'

export interface PickedAvatarsPorts {
  readonly owner: DesktopOwner<AppCore>
  readonly findData: FindData
  readonly avatars: Pick<StoredAvatars, 'upload'>
  readonly pickers: AvatarPickers
}

/** Pictures that the user chooses in forms, until they are uploaded. */
export function createPickedAvatars({ owner, findData, avatars, pickers }: PickedAvatarsPorts) {
  const drafts = createGroupAvatarHost(pickers)
  const forms = createFormAvatars({
    owner,
    host: drafts,
    async upload(core, bytes, signal, ownDid) {
      const media = findData(core)?.attachmentMedia
      if (!media) throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
      // Whoever leaves the account is asked first, as for other files on their way.
      const { track, signal: accountSignal } = media.work
      return track(() => avatars.upload(bytes, AbortSignal.any([signal, accountSignal()]), ownDid))
    },
  })
  return { drafts, ...forms }
}
