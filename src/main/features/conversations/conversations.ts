/*
 * Serves the conversation list as snapshots, announces its changes, and carries out the commands
 * given on a row. `follow` is the hub: it runs at creation, when the owner changes, and when a
 * subscriber comes or goes, and replaces the data subscriptions held in `release`. Changes of the
 * data reach `hear`, which goes on to `emit` at once or after a pause, and `emit` sends what
 * `read` makes of the data at that moment. A command passes through `perform` to `act` and is
 * answered with success or a code alone; the changed list reaches the page through the
 * subscription.
 */
import type { AppCore } from '@quorl/app-core/api'
import { isVisible, sessionIdOf } from '@quorl/app-core/domains/conversation'
import type { Conversation } from '@quorl/app-core/domains/message'
import { createListeners, type ErrorCode } from '@quorl/app-core/lib'
import type {
  ConversationCommand,
  ConversationListData,
  ConversationsClient,
} from '../../../bridge/conversations/index.ts'
import type { BridgeResult, FlowSnapshot, SnapshotChange } from '../../../bridge/index.ts'
import {
  type AccountData,
  type FindData,
  oncePerTurn,
  requireData,
} from '../../account/data/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { DONE, failure, publicCode } from '../../ipc/index.ts'
import { projectConversations } from './conversation-list.ts'

/**
 * Both `read` and the client's `perform` test an error's code against this list, each with a code
 * of its own for the rest.
 */
const PUBLIC: readonly ErrorCode[] = [
  'ERR_CAPABILITY_UNAVAILABLE',
  'ERR_CONVERSATIONS_LOAD',
  'ERR_CONVERSATION_NOT_FOUND',
  'ERR_DESKTOP_STOPPED',
  'ERR_DISK_FULL',
  'ERR_STALE_SESSION',
  'ERR_UNAUTHENTICATED',
]

/** While a chat is open, its row does not show what is being written there. */
const WRITING_PAUSE_MS = 200

/** The list of the signed-in account's conversations, whichever account that is. */
export function createConversations(
  owner: DesktopOwner<AppCore>,
  findData: FindData,
): ConversationsClient {
  const listeners = createListeners<[SnapshotChange<ConversationListData>]>(() =>
    console.warn('[desktop-conversations] listener_failed', { code: 'ERR_LISTENER' }),
  )
  // Rises with each successful read, whichever account or caller it is for. Reads by `getSnapshot`
  // and by new subscribers count too, so a listener can see gaps but no number twice for different
  // data.
  let revision = 0
  let release = () => {}
  let pause: NodeJS.Timeout | undefined

  // What throws in here becomes an error answer, which `current` can pass to listeners like any
  // other change.
  function read(): BridgeResult<FlowSnapshot<ConversationListData>> {
    try {
      const session = owner.session()
      const data = owner.readLocal(session, (core) =>
        projectConversations(core, requireData(findData, core, session)),
      )
      return { ok: true, value: { session, revision: ++revision, data } }
    } catch (error) {
      return failure(publicCode(error, (code) => PUBLIC.includes(code), 'ERR_CONVERSATIONS_QUERY'))
    }
  }

  function current(): SnapshotChange<ConversationListData> {
    const answer = read()
    return answer.ok
      ? { kind: 'snapshot', snapshot: answer.value }
      : { kind: 'error', error: answer.error }
  }

  // Readiness is asked when this runs, not when it was requested, since a paused change may find
  // the account gone. Without listeners the list is not even built.
  const emit = oncePerTurn(() => {
    if (owner.ready && listeners.size > 0) listeners.emit(current())
  })

  // Each change drops the waiting timer. Writing at 0, 100 and 250 ms is thus sent once, at 450
  // ms, while any other change is sent at once and carries the draft along. The timer alone does
  // not keep the process running.
  function hear(isWriting = false): void {
    clearTimeout(pause)
    if (isWriting) pause = setTimeout(emit, WRITING_PAUSE_MS).unref()
    else emit()
  }

  // Ends the old subscriptions first, or a former account's data would go on calling `hear`. It
  // counts the listeners, so it must run after one was added or removed: the first starts the
  // group watch, and the last to leave ends it.
  function follow(): void {
    release()
    const data = owner.ready ? owner.readLocal(owner.session(), findData) : undefined
    const releases = [
      data?.subscribe(hear),
      // Groups are kept fresh while somebody can see them.
      listeners.size > 0 ? data?.groups.watchGroupList() : undefined,
    ]
    release = () => {
      for (const end of releases) end?.()
    }
    emit()
  }

  // The old list is called invalid before `follow` offers a new one. If no account is ready,
  // nothing follows this until the owner changes again.
  owner.onChange(() => {
    listeners.emit({ kind: 'invalidated' })
    follow()
  })
  follow()

  /** Gives what is still to be fetched. */
  function act(
    command: ConversationCommand,
    { id, did, kind, groupId }: Conversation,
    sessionId: string,
    { messages }: AppCore,
    { prefs, display, groups, accountDid }: AccountData,
  ): undefined | (() => Promise<unknown>) {
    switch (command.action) {
      case 'refresh-profile':
        // Only this count is handed back for `perform` to await, so its failure reaches the page.
        // The peer refresh below is not waited for.
        if (kind === 'privacy' && groupId) {
          return async () => groups.services.roster.refreshPrivacyMemberCount(accountDid, groupId)
        }
        if (did) display.refreshPeer(did)
        break
      case 'set-pinned':
        // Compared first, so that a value it already has causes no write. Muting does the same.
        if (prefs.getPref(sessionId).pinned !== command.value) {
          prefs.setPinned(sessionId, command.value)
        }
        break
      case 'set-muted':
        if (prefs.isConvMuted(sessionId) !== command.value) prefs.setMuted(sessionId, command.value)
        break
      case 'mark-read':
        messages.markRead(id, { sendReceipt: false })
        break
      case 'hide':
        prefs.setHidden(sessionId, true)
        break
      case 'delete':
        // Its messages first: if the program ended between the two, the next one would bring them back.
        messages.removeConversation(id)
        prefs.clearDraft(sessionId)
        prefs.setDeleted(sessionId, true)
    }
  }

  async function perform(command: ConversationCommand): Promise<void> {
    const { session, conversationId } = command
    // It writes to this account's data alone, so it need not wait for what others do with the core.
    const { core, data } = owner.readLocal(session, (core) => ({
      core,
      data: requireData(findData, core, session),
    }))
    await data.ready
    // The account may have changed during the wait, and the command must not go on with the data
    // of the former one.
    owner.assertSession(session)
    const { messages } = core
    // That `ready` has settled does not mean that loading worked. Without this check an account
    // that failed to load would answer that the conversation does not exist.
    if (data.loadError || !messages.isLoaded()) {
      throw new DesktopSessionError('ERR_CONVERSATIONS_LOAD')
    }
    // These stay on this device, and would be undone by a restart.
    if (data.isDiskFull() && (command.action === 'hide' || command.action === 'delete')) {
      throw new DesktopSessionError('ERR_DISK_FULL')
    }
    const conversation = messages.getConversation(conversationId)
    const sessionId = conversation && sessionIdOf(conversation, messages.ownerDid())
    // A row that its preferences keep out of sight counts as not found, just like an unknown id.
    if (!sessionId || !isVisible(data.prefs.getPref(sessionId))) {
      throw new DesktopSessionError('ERR_CONVERSATION_NOT_FOUND')
    }
    await act(command, conversation, sessionId, core, data)?.()
    // Only a fetch can take long here. If the account changed meanwhile, the command is answered
    // as failed.
    owner.assertSession(session)
  }

  return {
    capability: { available: true },
    getSnapshot: async () => read(),

    async perform(command) {
      try {
        // This calls the function above, not the method itself, whose name is not in scope in its
        // own body.
        await perform(command)
        return DONE
      } catch (error) {
        const isPublic = (code: ErrorCode) => PUBLIC.includes(code)
        const code = publicCode(error, isPublic, 'ERR_CONVERSATIONS_COMMAND')
        console.warn('[desktop-conversations] command_failed', { code })
        return failure(code)
      }
    },

    async subscribe(listener) {
      // The newcomer gets its first answer here, before it is added, and `follow` then asks for
      // one to all listeners. Without a ready account it hears nothing until the owner changes.
      if (owner.ready) listener(current())
      const remove = listeners.add(listener)
      follow()
      return () => {
        if (remove()) follow()
      }
    },
  }
}
