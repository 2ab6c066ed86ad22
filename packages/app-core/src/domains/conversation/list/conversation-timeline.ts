import { messageOf } from '../../../lib/index.ts'
import {
  type Conversation,
  conversationOf,
  conversationOfGroup,
  conversationWith,
  type MessageState,
  withUnread,
} from '../../message/index.ts'
import {
  type ConversationPreference,
  type ConvPrefsStore,
  sessionIdOf,
} from '../preferences/index.ts'
import { createLegacyMigration, type PreferenceStartPorts } from './preference-start.ts'
import { createRemoval, type RemovalPorts } from './removal.ts'

export interface ConversationTimelinePorts<Db>
  extends RemovalPorts<Db>,
    PreferenceStartPorts<Db>,
    Pick<ConvPrefsStore, 'reviveConversation' | 'subscribeRemotePrefs' | 'syncConvPrefs'> {
  /** Whether the database has this very value, or is about to. */
  hasConversationWrite(conversation: Conversation): boolean
  setConversationMutedRow(db: Db, convId: string, muted: boolean): Promise<void>
}

type GroupKind = 'group' | 'privacy'

const nameOf = (name: string | undefined): string | undefined => name?.trim() || undefined

export type ConversationTimeline = ReturnType<typeof createConversationTimeline>

/** The account's conversations as a list: opened, named, muted, read elsewhere and removed. */
export function createConversationTimeline<Db>(
  state: MessageState,
  ports: ConversationTimelinePorts<Db>,
) {
  const { isBeingDeleted, makeRoom, ...removal } = createRemoval(state, ports)
  const migrateLegacyPrefs = createLegacyMigration(state, ports)

  function conversationSessionId(convId: string): string | null {
    const conversation = conversationOf(state, convId)
    return conversation ? sessionIdOf(conversation, state.ownerDid) : null
  }

  function open(conversation: Pick<Conversation, 'did' | 'kind' | 'groupId' | 'name'>): string {
    const id = state.nextLocalId('c')
    const sessionId = sessionIdOf(conversation, state.ownerDid)
    const opened = {
      ...conversation,
      id,
      unread: 0,
      // Another device may have read what only comes now.
      lastReadTs: (sessionId && ports.getPref(sessionId).readWatermark) || undefined,
      messages: [],
      hasMore: false,
    }
    state.conversations = [opened, ...state.conversations]
    state.emit()
    state.persistConversation(id)
    return id
  }

  function change(convId: string, patch: Partial<Conversation>): void {
    state.replace(convId, (conversation) => ({ ...conversation, ...patch }))
    state.persistConversation(convId)
  }

  /** Another device of the account has read further; never less. */
  function applyRemoteWatermark(
    prefs: readonly Pick<ConversationPreference, 'sessionId' | 'readWatermark'>[],
  ): void {
    const watermarks = new Map(prefs.map((pref) => [pref.sessionId, pref.readWatermark]))
    const read: string[] = []
    const conversations = state.conversations.map((conversation) => {
      const sessionId = sessionIdOf(conversation, state.ownerDid) ?? ''
      const lastReadTs = watermarks.get(sessionId) ?? 0
      if (lastReadTs <= (conversation.lastReadTs ?? 0)) return conversation
      read.push(conversation.id)
      return withUnread({ ...conversation, lastReadTs })
    })
    if (read.length === 0) return
    state.conversations = conversations
    state.emit()
    for (const id of read) state.persistConversation(id)
  }
  ports.subscribeRemotePrefs(applyRemoteWatermark)

  async function refreshAccountConvPrefs(ownerDid: string): Promise<void> {
    if (state.ownerDid === ownerDid) await ports.syncConvPrefs()
  }

  return {
    ...removal,
    isBeingDeleted,
    migrateLegacyPrefs,
    applyRemoteWatermark,
    refreshAccountConvPrefs,
    conversationSessionId,

    conversationIdForGroup: (groupId: string): string | undefined =>
      conversationOfGroup(state, groupId)?.id,

    /** The conversation with the peer, with the name that it has. `writtenAt` is for what it gets. */
    addConversation(did: string, name?: string, writtenAt = 0): string {
      makeRoom(conversationWith(state, did), writtenAt)
      return conversationWith(state, did)?.id ?? open({ did, name: nameOf(name) })
    },

    addGroupConversation(
      groupId: string,
      name: string,
      kind: GroupKind = 'group',
      writtenAt = 0,
    ): string {
      makeRoom(conversationOfGroup(state, groupId), writtenAt)
      const known = conversationOfGroup(state, groupId)
      if (!known) return open({ did: '', kind, groupId, name: nameOf(name) })
      if (kind === 'privacy' && known.kind !== kind) change(known.id, { kind })
      return known.id
    },

    updateRemark(convId: string, written: string): void {
      const conversation = conversationOf(state, convId)
      if (!conversation) return
      const name = nameOf(written)
      if (name !== conversation.name) change(convId, { name })
      else if (!ports.hasConversationWrite(conversation)) state.persistConversation(convId)
    },

    setConversationMuted(convId: string, muted: boolean, until?: number): void {
      const conversation = conversationOf(state, convId)
      const sessionId = conversationSessionId(convId)
      if (!conversation || !sessionId) {
        const { kind, did, groupId } = conversation ?? {}
        const has = { did: Boolean(did), groupId: Boolean(groupId), owner: Boolean(state.ownerDid) }
        console.warn('[chat] 静音失败:算不出 sessionId', { convId, kind, ...has })
        return
      }
      console.log('[chat] 静音', muted ? 'ON' : 'OFF', sessionId.slice(0, 8), convId)
      ports.setPrefMuted(sessionId, muted, until)
      if (!conversation.muted) return
      // From now on the preference alone decides.
      state.replace(convId, (latest) => ({ ...latest, muted: false }))
      const db = ports.persistable()
      if (db === null) return
      ports
        .setConversationMutedRow(db, convId, false)
        .catch((error) => console.warn('[chat] 写库失败:', messageOf(error)))
    },

    /** Something happened in it that the user wants to see, unless it is being deleted. */
    reviveConv(convId: string): void {
      const sessionId = conversationSessionId(convId)
      if (sessionId && !isBeingDeleted(convId)) ports.reviveConversation(sessionId)
    },

    reviveConvOnSend(convId: string): void {
      const sessionId = conversationSessionId(convId)
      if (sessionId) ports.reviveConversation(sessionId)
    },

    /** Comes before any message: other devices' changes first, then what earlier builds left. */
    async afterAccountLoaded(
      ownerDid: string,
      chatsLoaded: Promise<unknown>,
      groupsLoaded: Promise<unknown>,
    ): Promise<void> {
      const loads = [chatsLoaded, groupsLoaded, ports.loadConvPrefsForDid(ownerDid)]
      for (const load of await Promise.allSettled(loads)) {
        if (load.status === 'rejected') {
          console.warn('[chat] 账号数据载入有失败,后续步骤仍继续:', messageOf(load.reason))
        }
      }
      await refreshAccountConvPrefs(ownerDid)
      await migrateLegacyPrefs(ports.allMyGroups())
    },
  }
}
