/*
 * Gives one window's chat code guarded access to an account's data. `find` is the common gate:
 * each way in passes through it, and it throws once the window is over or loading the data has
 * failed. `readNow` hands back what the work returns, `withLoadedLocal` first waits for `ready`,
 * and `execute` runs inside `owner.use` and turns failures into results with a public code, where
 * the other two throw.
 */
import type { AppCore } from '@quorl/app-core/api'
import type { Conversation } from '@quorl/app-core/domains/message'
import type { BridgeResult, DesktopSession, ErrorCode } from '../../../bridge/index.ts'
import { type AccountData, type FindData, requireData } from '../../account/data/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { failure, publicCode } from '../../ipc/index.ts'

const PUBLIC: readonly ErrorCode[] = [
  'ERR_CAPABILITY_UNAVAILABLE',
  'ERR_DESKTOP_STOPPED',
  'ERR_MESSAGES_LOAD',
  'ERR_MESSAGE_ARGUMENT',
  'ERR_MESSAGE_CONVERSATION',
  'ERR_MESSAGE_CURSOR',
  'ERR_MESSAGE_NOT_FOUND',
  'ERR_MESSAGE_NOT_RETRYABLE',
  'ERR_MESSAGE_REQUEST_REUSED',
  'ERR_MESSAGE_TOO_LONG',
  'ERR_STALE_SESSION',
  'ERR_UNAUTHENTICATED',
]

/**
 * A code outside `PUBLIC` is not passed on; the page gets `ERR_MESSAGES_COMMAND` instead.
 */
export const codeOf = (error: unknown): ErrorCode =>
  publicCode(error, (code) => PUBLIC.includes(code), 'ERR_MESSAGES_COMMAND')

/**
 * A missing conversation and one with a group fail with the same code, so callers can rely on a
 * direct one.
 */
export function directConversation({ messages }: AppCore, id: string): Conversation {
  const conversation = messages.getConversation(id)
  if (conversation && !conversation.groupId) return conversation
  throw new DesktopSessionError('ERR_MESSAGE_CONVERSATION')
}

type Work<T> = (core: AppCore, data: AccountData) => T

export type AccountAccess = ReturnType<typeof createAccountAccess>

/** How one window reaches the account of a session, until the window or the session is over. */
export function createAccountAccess(
  owner: DesktopOwner<AppCore>,
  findData: FindData,
  isOver = () => false,
) {
  function find(core: AppCore, session: DesktopSession): AccountData {
    if (isOver()) throw new DesktopSessionError('ERR_STALE_SESSION')
    const data = requireData(findData, core, session)
    if (data.loadError) throw new DesktopSessionError('ERR_MESSAGES_LOAD')
    return data
  }

  const readNow = <T>(session: DesktopSession, work: Work<T>): T =>
    owner.readLocal(session, (core) => work(core, find(core, session)))

  return {
    readNow,

    /** Waits until what is stored of the account has been read. */
    async withLoadedLocal<T>(session: DesktopSession, work: Work<T>): Promise<T> {
      await readNow(session, (_, { ready }) => ready)
      // Looked up again after the wait: the session or window may have ended, or loading may have
      // failed, since the first look.
      return readNow(session, work)
    },

    /** Takes its turn with whatever else is done to the account, such as leaving it. */
    async execute<T>(
      session: DesktopSession,
      work: Work<T | Promise<T>>,
    ): Promise<BridgeResult<T>> {
      try {
        const value = await owner.use(session, async (core) => {
          await find(core, session).ready
          // The wait may outlive the session, so it is asserted again and the data is found anew
          // before the work starts.
          owner.assertSession(session)
          return work(core, find(core, session))
        })
        return { ok: true, value }
      } catch (error) {
        const code = codeOf(error)
        console.warn('[desktop-messages] command_failed', { code })
        return failure(code)
      }
    },
  }
}
