import { messageOf } from '../../../lib/index.ts'
import { type Conversation, conversationOfGroup, type MessageState } from '../../message/index.ts'
import { type ConvPrefsStore, planMuteMigration, sessionIdOf } from '../preferences/index.ts'

/** A group as the account remembers it, with the mute of earlier builds. */
export interface GroupMembership {
  readonly groupId: string
  readonly muted?: boolean
}

export interface PreferenceStartPorts
  extends Pick<
    ConvPrefsStore,
    'advanceReadWatermark' | 'getPref' | 'isConvMuted' | 'loadConvPrefsForDid'
  > {
  setPrefMuted: ConvPrefsStore['setMuted']
  allMyGroups(): readonly GroupMembership[]
}

/** Carries what earlier builds kept beside the preferences over into them. */
export function createLegacyMigration(state: MessageState, ports: PreferenceStartPorts) {
  const idOf = (conversation: Conversation) => sessionIdOf(conversation, state.ownerDid)

  function migrateMutes(memberships: readonly GroupMembership[]): void {
    const muted = [
      ...state.conversations.filter((conversation) => conversation.muted),
      ...memberships
        .filter((membership) => membership.muted)
        .flatMap(({ groupId }) => conversationOfGroup(state, groupId) ?? []),
    ]
    const legacy = muted.map((conversation) => ({ sessionId: idOf(conversation), muted: true }))
    const { toMute, alreadyMuted } = planMuteMigration(legacy, ports.isConvMuted)
    for (const sessionId of toMute) ports.setPrefMuted(sessionId, true)
    if (toMute.length > 0) {
      console.log(`[chat] 静音归一 muted=${toMute.length} skipped=${alreadyMuted}`)
    }
  }

  function migrateWatermarks(): void {
    let moved = 0
    for (const conversation of state.conversations) {
      const sessionId = idOf(conversation)
      const { lastReadTs } = conversation
      if (!sessionId || !lastReadTs || lastReadTs <= ports.getPref(sessionId).readWatermark)
        continue
      ports.advanceReadWatermark(sessionId, lastReadTs)
      moved++
    }
    if (moved > 0) console.log(`[chat] 已读水位归一 moved=${moved}`)
  }

  return async (memberships: readonly GroupMembership[]): Promise<void> => {
    try {
      migrateMutes(memberships)
      migrateWatermarks()
    } catch (error) {
      console.warn('[chat] 静音归一失败(旧位仍在读侧兜底):', messageOf(error))
    }
  }
}
