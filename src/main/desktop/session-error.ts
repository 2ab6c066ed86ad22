import { CodeError } from '@quorl/platform-desktop/lib'

/** Why a request or a transition of the session failed. Its code may go to the page. */
export class DesktopSessionError extends CodeError {
  override readonly name = 'DesktopSessionError'
}
