/*
 * Answers one window's requests by handing them to the messages service. `open` gives a
 * conversation a random handle, and later requests name that handle, from which `answer` finds the
 * entry and checks its session before `serve` acts. `entries` holds what is open, each with at
 * most one subscription, whose changes are posted under the handle. When the owner changes,
 * subscribers hear `invalidated` and the entries are dropped, so old handles fail with
 * `ERR_STALE_SESSION`. Errors thrown while answering become failure results.
 */
import { randomUUID } from 'node:crypto'
import type { AppCore } from '@quorl/app-core/api'
import {
  type MessagesRequest,
  type MessagesThread,
  type MessagesThreadData,
  parseMessagesRequest,
} from '../../../bridge/chat/index.ts'
import type {
  BridgeResult,
  DesktopSession,
  ErrorCode,
  SnapshotChange,
} from '../../../bridge/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { DONE, failure, publicCode, type WindowServer } from '../../ipc/index.ts'
import type { MessagesService } from './messages.ts'

interface Entry {
  readonly handle: string
  readonly session: DesktopSession
  readonly thread: MessagesThread
  subscription?: Subscription
}

interface Subscription {
  readonly tell: (change: SnapshotChange<MessagesThreadData>) => void
  release?(): void
}

type OnHandle = Extract<MessagesRequest, { handle: string }>

const PUBLIC: readonly ErrorCode[] = [
  'ERR_CAPABILITY_UNAVAILABLE',
  'ERR_IPC_ARGUMENT',
  'ERR_IPC_CALLER',
  'ERR_STALE_SESSION',
  'ERR_UNAUTHENTICATED',
]

/** One window's requests to its messages. A conversation has one handle, however often it is opened. */
export function createMessagesServer(
  owner: DesktopOwner<AppCore>,
  service: MessagesService,
): WindowServer {
  const { api } = service
  /** By conversation. */
  const entries = new Map<string, Entry>()

  function assertLive(current: () => boolean): void {
    if (!current()) throw new DesktopSessionError('ERR_IPC_CALLER')
  }

  async function open(
    conversationId: string,
    current: () => boolean,
  ): Promise<BridgeResult<string>> {
    const session = owner.session()
    owner.assertSession(session)
    if (session.account === null) throw new DesktopSessionError('ERR_UNAUTHENTICATED')
    const thread = api.thread(conversationId)
    // Only a first opening reads the snapshot, to find out whether the conversation can be read;
    // the content itself is not passed on.
    const first = entries.has(conversationId) ? undefined : await thread.getSnapshot()
    if (first && !first.ok) return first
    // Session and caller may both have changed while the snapshot was read: without these checks
    // an entry of an old session could be stored.
    owner.assertSession(session)
    assertLive(current)
    // Looked up again, because two openings at once may both have waited; the later one then takes
    // over the handle of the earlier.
    const entry = entries.get(conversationId) ?? { handle: randomUUID(), session, thread }
    entries.set(conversationId, entry)
    return { ok: true, value: entry.handle }
  }

  function unsubscribe(entry: Entry): void {
    const { release } = entry.subscription ?? {}
    // Cleared before `release` runs, so late changes are no longer current and a repeated call
    // does nothing.
    entry.subscription = undefined
    release?.()
  }

  async function subscribe(entry: Entry, post: (event: unknown) => void): Promise<void> {
    unsubscribe(entry)
    const { handle, thread } = entry
    const subscription: Subscription = { tell: (change) => post({ handle, change }) }
    // Set before the wait, since changes that come before `thread.subscribe` completes must
    // already pass `isCurrent`.
    entry.subscription = subscription
    const isCurrent = () => entry.subscription === subscription
    try {
      const release = await thread.subscribe((change) => {
        if (isCurrent()) subscription.tell(change)
      })
      // If the subscription was ended or replaced during the wait, nobody else here holds this
      // `release`, so it is called at once.
      if (isCurrent()) subscription.release = release
      else release()
    } catch (error) {
      if (isCurrent()) unsubscribe(entry)
      throw error
    }
  }

  async function serve(
    request: OnHandle,
    entry: Entry,
    post: (event: unknown) => void,
  ): Promise<BridgeResult<unknown>> {
    const { thread } = entry
    const { conversationId } = thread
    switch (request.operation) {
      case 'getSnapshot':
        return thread.getSnapshot()
      case 'setDraft':
        return thread.setDraft(request.text)
      case 'loadOlder':
        return thread.loadOlder(request.cursor)
      case 'sendText':
        // `conversationId` follows the spread, so the thread behind the handle decides where the
        // text goes.
        return api.sendText({ ...request, conversationId })
      case 'retry':
        return api.retry({ ...request, conversationId })
      case 'deleteLocal':
        return api.deleteLocal(conversationId, request.messageId)
      case 'subscribe':
        await subscribe(entry, post)
        return DONE
      case 'unsubscribe':
        unsubscribe(entry)
        return DONE
    }
  }

  async function answer(
    request: MessagesRequest,
    post: (event: unknown) => void,
    current: () => boolean,
  ): Promise<BridgeResult<unknown>> {
    // Carries its own session and needs no handle, so it is dealt with before the lookup.
    if (request.operation === 'setVisibleConversation') {
      return api.setVisibleConversation(request.conversationId, request.session)
    }
    if (request.operation === 'open') return open(request.conversationId, current)
    const entry = [...entries.values()].find(({ handle }) => handle === request.handle)
    if (!entry) throw new DesktopSessionError('ERR_STALE_SESSION')
    owner.assertSession(entry.session)
    return serve(request, entry, post)
  }

  function forget(): void {
    for (const entry of entries.values()) unsubscribe(entry)
    entries.clear()
  }
  const stopListening = owner.onChange(() => {
    // Told before `forget`, which takes the subscriptions away.
    for (const { subscription } of entries.values()) subscription?.tell({ kind: 'invalidated' })
    forget()
  })

  return {
    async handle(raw, post, current) {
      try {
        const result = await answer(parseMessagesRequest(raw), post, current)
        // A result for a caller that is no longer current is replaced by a failure with
        // `ERR_IPC_CALLER`.
        assertLive(current)
        return result
      } catch (error) {
        return failure(publicCode(error, (code) => PUBLIC.includes(code), 'ERR_MESSAGES_COMMAND'))
      }
    },

    reset() {
      forget()
      service.reset()
    },

    dispose() {
      stopListening()
      forget()
      service.dispose()
    },
  }
}
