/*
 * Holds an open conversation for the page and turns it into numbered snapshots. Features and
 * message bodies are built from one shared set of ports, whose reads go through the same checks of
 * closing and visibility. A command passes from execute through the request records to the first
 * feature that offers its action, and its effects come back to the page as a new snapshot. Closing
 * is final: it releases the features, tells the listeners that the thread is invalid and makes
 * later reads fail as stale.
 */
import { isVisible, sessionIdOf } from '@quorl/app-core/domains/conversation'
import { type ChatMessage, rowOf } from '@quorl/app-core/domains/message'
import { createListeners } from '@quorl/app-core/lib'
import {
  type ChatThreadHandle,
  isAnsweredAtEnd,
  type MessageAction,
  type ThreadHandle,
  type ThreadSnapshot,
} from '../../../../bridge/chat/index.ts'
import type { BridgeResult, FlowSnapshot, SnapshotChange } from '../../../../bridge/index.ts'
import { type MessageName, oncePerTurn } from '../../../account/data/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { failure } from '../../../ipc/index.ts'
import { createCommandRecords } from './command-records.ts'
import { describeMessage } from './message-content.ts'
import { createMessageViews } from './message-views.ts'
import { codeOf } from './public-codes.ts'
import { NOTHING_SELECTED } from './selection.ts'
import type {
  AnyThreadCommand,
  CommandOf,
  FeatureCommands,
  OpenConversation,
  ThreadFeature,
  ThreadPorts,
} from './thread-feature.ts'
import { directThread, type ThreadKind } from './thread-kind.ts'
import type { ChatThreadOptions } from './thread-options.ts'

/** What the page sees of features that are not there. */
const WITHOUT_FEATURES: Omit<ThreadSnapshot<MessageName>, 'header' | 'messages' | 'operations'> = {
  olderCursor: null,
  composer: { mode: 'text', text: '' },
  selection: NOTHING_SELECTED,
  forward: { status: 'closed' },
  attachments: { status: 'closed' },
  downloads: {},
  viewer: { status: 'closed' },
}

/** Tells of the failure instead of failing. */
async function answer<T>(work: () => T | Promise<T>): Promise<BridgeResult<T>> {
  try {
    // The await has to stand inside the try: without it a rejected promise would leave this
    // function instead of becoming a failure.
    return { ok: true, value: await work() }
  } catch (error) {
    return failure(codeOf(error))
  }
}

/**
 * Returning never lets this stand in for a missing handler or a missing result, whatever type is
 * expected there.
 */
function unavailable(): never {
  throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
}

/**
 * One open conversation in one window. The page keeps nothing of it: it draws the snapshots and sends
 * commands, and what it sees is read anew each time. What can be done there is in the features.
 */
export function openThread<Snapshot, Command extends { readonly action: string }>(
  options: ChatThreadOptions,
  kind: ThreadKind<Snapshot, Command>,
): ThreadHandle<Snapshot, Command> {
  const { parts, ...surroundings } = options
  const { core, data, scope, assertCurrent } = surroundings
  const { messages } = core
  const { idOf, shownAs } = data.messageNames
  const listeners = createListeners<[SnapshotChange<Snapshot>]>(() =>
    console.warn('[desktop-chat] listener_failed', { code: 'ERR_LISTENER' }),
  )
  const closers = createListeners<[]>((error) =>
    console.warn('[desktop-chat] close_failed', { code: codeOf(error) }),
  )
  const features: ThreadFeature[] = []
  // Counts the snapshots built, also those asked for by getSnapshot, so a listener may see gaps
  // but no number twice.
  let revision = 0
  let isClosed = false

  // Without listeners no snapshot is built. One built here is shared by all of them, under one
  // revision.
  const notify = oncePerTurn(() => {
    if (isClosed || listeners.size === 0) return
    try {
      listeners.emit({ kind: 'snapshot', snapshot: snapshot() })
    } catch (error) {
      // When building the snapshot has closed the thread, the listeners were already told
      // "invalidated" and cleared, so this reaches nobody.
      listeners.emit({ kind: 'error', error: { code: codeOf(error) } })
    }
  })
  const records = createCommandRecords(codeOf, notify)

  /** Nothing where it must not be shown now. */
  function findConversation(): OpenConversation | undefined {
    assertCurrent()
    const conversation = messages.getConversation(scope.conversationId)
    const sessionId = conversation && sessionIdOf(conversation, messages.ownerDid())
    if (sessionId && kind.accepts(conversation) && isVisible(data.prefs.getPref(sessionId))) {
      return { conversation, sessionId, ...data.display.project(conversation) }
    }
  }

  // The gate before reads and commands. A conversation that is gone or hidden gives ERR_FORBIDDEN
  // and leaves the thread open, unless the kind ends with its conversation: then the thread closes
  // itself and is stale from there on.
  function readConversation(): OpenConversation {
    if (isClosed) throw new DesktopSessionError('ERR_STALE_SESSION')
    const open = findConversation()
    if (open) return open
    if (!kind.endsWithConversation) throw new DesktopSessionError('ERR_FORBIDDEN')
    close()
    throw new DesktopSessionError('ERR_STALE_SESSION')
  }

  // Asks findConversation and not readConversation, so isClosed plays no part: a message queued
  // before the thread was closed can still pass this check.
  function maySend(): void {
    if (!kind.maySend) return
    const open = findConversation()
    if (!open) throw new DesktopSessionError('ERR_FORBIDDEN')
    kind.maySend(open)
  }

  function allowed(
    row: ChatMessage | undefined,
    { conversation }: OpenConversation,
    action?: MessageAction,
  ): ChatMessage {
    // A hidden row gives the same error as one that does not exist, so the page cannot tell them
    // apart.
    if (!row || !kind.isShown(row, conversation)) {
      throw new DesktopSessionError('ERR_MESSAGE_NOT_FOUND')
    }
    if (action && !describeMessage(row).actions.includes(action)) {
      throw new DesktopSessionError('ERR_FORBIDDEN')
    }
    return row
  }

  function getMessage(messageId: string, action?: MessageAction): ChatMessage {
    const open = readConversation()
    return allowed(rowOf(open.conversation, idOf(messageId)), open, action)
  }

  // Like getMessage, but also finds rows that are stored and not loaded. The row is judged against
  // the conversation as it was read before the lookup.
  async function findMessage(messageId: string, action?: MessageAction): Promise<ChatMessage> {
    const open = readConversation()
    const rowId = idOf(messageId)
    const loaded = rowOf(open.conversation, rowId)
    if (loaded) return allowed(loaded, open, action)
    const stored = await data.messages.findStoredRows(scope.conversationId, [rowId])
    const row = stored.find(({ id }) => id === rowId)
    return allowed(row, open, action)
  }

  /** With the names of its messages: where two have become one, the page may say either. */
  function named(command: AnyThreadCommand): CommandOf[keyof CommandOf] {
    if ('messageId' in command) return { ...command, messageId: shownAs(command.messageId) }
    if ('messageIds' in command) return { ...command, messageIds: command.messageIds.map(shownAs) }
    return command
  }

  // The features are searched at the time of the call, so one feature may run a command of another
  // that was created after it. Where several offer the same action, the first in creation order
  // gets it.
  function run<A extends keyof CommandOf>(command: AnyThreadCommand, requestId: string) {
    const action = command.action as A
    const offered = features.find(({ commands }) => commands?.[action])
    const work: FeatureCommands[A] = offered?.commands?.[action]
    return (work ?? unavailable)(named(command) as CommandOf[A], requestId)
  }

  const thread: ThreadPorts = {
    ...surroundings,
    readConversation,
    getMessage,
    findMessage,
    authorOf: kind.authorOf,
    senderOf: (row, open) => kind.senderOf(row, open, data),
    mentions: kind.mentions,
    maySend,
    // Read at each call, so that a feature does not hold on to an earlier actions object.
    actions: () => data.actions,
    run,
    notify,
  }

  function snapshot(): FlowSnapshot<Snapshot> {
    const open = readConversation()
    const { conversation, name, avatarUrl } = open
    let seen: ThreadSnapshot<MessageName> = {
      ...WITHOUT_FEATURES,
      header: { conversationId: conversation.id, presence: 'unknown', name, avatarUrl },
      messages: messages.isLoaded()
        ? { status: 'ready', value: views.show(open) }
        : { status: 'loading' },
      operations: records.operations(),
    }
    // A later feature overwrites the keys of an earlier one, and keys that no feature gives keep
    // their value from WITHOUT_FEATURES.
    for (const { view } of features) seen = { ...seen, ...view?.(open) }
    return { session: scope.session, revision: ++revision, data: kind.project(seen, open) }
  }

  function close(): void {
    if (isClosed) return
    // Set before anything is told, so that a closer or listener that calls close again returns at
    // once, and a notify still due does nothing.
    isClosed = true
    closers.emit()
    listeners.emit({ kind: 'invalidated' })
    listeners.clear()
  }

  // Refuses a conversation that may not be shown before anything is subscribed that would have to
  // be released. The views are assigned just below, so no snapshot may be built while the bodies
  // are being created.
  readConversation()
  const views = createMessageViews(
    kind,
    Object.values(parts.bodies).map((create) => create(thread)),
    data.messageNames,
  )
  closers.add(views.close)
  closers.add(data.subscribe(notify))
  if (data.display) closers.add(data.display.watchThreadAvatars(scope.conversationId))
  try {
    for (const create of parts.features) {
      const feature = create(thread)
      features.push(feature)
      if (feature.close) closers.add(feature.close)
    }
  } catch (error) {
    // Releases the subscriptions and the features created so far, since the caller gets no handle
    // to close.
    close()
    throw error
  }

  return {
    scope,
    getSnapshot: () => answer(snapshot),

    async subscribe(listener) {
      // The first snapshot goes out before the listener is added. If it cannot be built, the call
      // rejects and no listener stays behind.
      listener({ kind: 'snapshot', snapshot: snapshot() })
      return listeners.add(listener)
    },

    async execute({ requestId, command }) {
      const taken = await answer(() => {
        const open = readConversation()
        // The record is kept for the command as the page sent it. Translating happens inside the
        // work, so a repeated request is neither translated nor run again.
        const outcome = records.run(requestId, command, () =>
          run(kind.translate(command, open), requestId),
        )
        // Shows the command as pending, or its immediate result, without waiting for it to settle.
        notify()
        // A promise returned here is awaited by answer, so these commands reply when they have
        // ended. The others reply "accepted" at once, and a later failure shows in the snapshot's
        // operations.
        return isAnsweredAtEnd(command) ? outcome : undefined
      })
      if (!taken.ok) return taken
      if (taken.value?.status === 'failed') return failure(taken.value.error.code)
      return { ok: true, value: { outcome: 'accepted', requestId } }
    },

    targets: (query) =>
      answer(() => {
        // Called for its checks alone: a closed or hidden thread offers no targets.
        readConversation()
        const offered = features.find(({ targets }) => targets)
        return offered?.targets?.(query) ?? unavailable()
      }),

    close,
  }
}

export const createChatThread = (options: ChatThreadOptions): ChatThreadHandle =>
  openThread(options, directThread)
