/*
 * Makes scopes and tells whether they still hold. A scope carries the window's epoch from when it
 * was made; `reset` raises the current one, which ends all earlier scopes of that window at once
 * without a list of them. `end` does the same for all windows, for good.
 */
import type { AppCore } from '@quorl/app-core/api'
import { FilePlatformError } from '@quorl/platform-desktop/files'
import { type DesktopSession, sameSession } from '../../../../bridge/index.ts'
import type { DesktopOwner } from '../../../account/owner/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'

/** Whom something was given to: one document of a window, while its session lasts. */
export interface ChatFileScope {
  readonly windowId: number
  readonly session: DesktopSession
  readonly epoch: number
}

export type FileGrants = ReturnType<typeof createFileGrants>

export function createFileGrants(owner: Pick<DesktopOwner<AppCore>, 'assertSession' | 'session'>) {
  /** How many documents each window has left behind. */
  const epochs = new Map<number, number>()
  let isOver = false
  // A window that was never reset is at 0. After one `reset` it is at 1, and a scope with epoch 0
  // fails in `assertValid`.
  const epochOf = (windowId: number) => epochs.get(windowId) ?? 0

  function assertAccount(session: DesktopSession): void {
    owner.assertSession(session)
    if (session.account === null) throw new DesktopSessionError('ERR_UNAUTHENTICATED')
    if (isOver) throw new FilePlatformError('ERR_FILE_GRANT')
  }

  function assertValid({ windowId, session, epoch }: ChatFileScope): void {
    assertAccount(session)
    if (epoch !== epochOf(windowId)) throw new FilePlatformError('ERR_FILE_GRANT')
  }

  return {
    /** Fails for a session that is over, and for one without an account. */
    current(windowId: number, session = owner.session()): ChatFileScope {
      assertAccount(session)
      // Copies the session, so that a later change to the caller's object does not reach the
      // scope.
      return { windowId, session: { ...session }, epoch: epochOf(windowId) }
    },

    assertAccount,
    assertValid,

    assertSame(scope: ChatFileScope, asking: ChatFileScope): void {
      // Checking the stored scope is enough: `asking` must then equal it in window, epoch and
      // session.
      assertValid(scope)
      const isSame =
        scope.windowId === asking.windowId &&
        scope.epoch === asking.epoch &&
        sameSession(scope.session, asking.session)
      if (!isSame) throw new FilePlatformError('ERR_FILE_GRANT')
    },

    reset: (windowId: number): void => void epochs.set(windowId, epochOf(windowId) + 1),

    end(): void {
      isOver = true
    },
  }
}
