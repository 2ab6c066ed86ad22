import type { GroupInviteCommand, GroupInviteSnapshot } from '../../../../bridge/groups/index.ts'
import type { ErrorCode } from '../../../../bridge/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { publicCode } from '../../../ipc/index.ts'

/** The clock is added when it is told. */
export type Shown = Omit<GroupInviteSnapshot, 'serverClockOffsetMs'>

/** What has to be open for a command, if anything. All others need that nothing is. */
const DIALOG_OF: { readonly [A in GroupInviteCommand['action']]?: keyof Shown } = {
  'set-expiry-draft': 'expiryEditor',
  'save-expiry': 'expiryEditor',
  'cancel-expiry': 'expiryEditor',
  'confirm-regenerate': 'regenerate',
  'cancel-regenerate': 'regenerate',
  'submit-forward': 'forward',
  'retry-forward': 'forward',
  'close-forward': 'forward',
}

const PUBLIC_CODES: readonly ErrorCode[] = [
  'ERR_STALE_SESSION',
  'ERR_DESKTOP_STOPPED',
  'ERR_GROUP_NOT_FOUND',
  'ERR_NOT_MEMBER',
  'ERR_FORBIDDEN',
  'ERR_INVALID_STATE',
  'ERR_BUSY',
  'ERR_CURSOR_INVALID',
  'ERR_CAPABILITY_UNAVAILABLE',
  'ERR_MESSAGES_LOAD',
]
const ACCESS_LOST = PUBLIC_CODES.slice(0, 5)

/** A store may refuse something with the same codes, which says nothing of the group. */
export const isAccessLost = (error: unknown): boolean =>
  error instanceof DesktopSessionError && ACCESS_LOST.includes(error.code as ErrorCode)

export const codeOf = (error: unknown, other: ErrorCode): ErrorCode =>
  publicCode(error, (code) => PUBLIC_CODES.includes(code), other)

function openDialog({ regenerate, expiryEditor, forward }: Shown): keyof Shown | undefined {
  if (regenerate.status !== 'idle') return 'regenerate'
  if (expiryEditor.status !== 'closed') return 'expiryEditor'
  return forward.status === 'closed' ? undefined : 'forward'
}

export const fitsDialog = (action: GroupInviteCommand['action'], shown: Shown): boolean =>
  DIALOG_OF[action] === openDialog(shown)
