import { AppCoreError } from '@quorl/app-core/lib'
import type { ConversationData } from './conversation-data.ts'
import type { InstalledServices } from './installed.ts'

/** What comes with the engine may not be there yet. */
type Parts = Omit<InstalledServices, 'signaling'>

/** An account to which every part has added what it brings. Windows find no other. */
export type AccountData = ConversationData & Parts

const PARTS: Readonly<Record<keyof Parts, true>> = {
  actions: true,
  transfers: true,
  attachmentMedia: true,
  display: true,
  presence: true,
  myProfile: true,
  contacts: true,
  groups: true,
  groupAvatarRef: true,
  loadPrefSync: true,
  applyGroupNotePrefs: true,
}

/** Fails where a part has not done so: otherwise a window would just show nothing of it. */
export function requireParts(data: ConversationData): AccountData {
  const missing = Object.keys(PARTS).filter((name) => !(name in data))
  if (missing.length === 0) return data as AccountData
  throw new AppCoreError('ERR_ACCOUNT_PART_MISSING', `nobody has installed ${missing}`)
}
