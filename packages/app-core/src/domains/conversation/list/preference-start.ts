/*
 * Carries mutes and read marks kept on conversations and group memberships over into the
 * preferences. The returned function takes the memberships, moves the mutes first and the read
 * marks after them, and logs a failure instead of passing it on. Mutes need a stored list of
 * sessions already carried, since a mute can be lifted again; read marks need none, because they
 * only move forward. Repeated runs therefore change nothing that has been settled before.
 */
import { asList, messageOf, parseJson } from '../../../lib/index.ts'
import { type Conversation, conversationOfGroup, type MessageState } from '../../message/index.ts'
import { type ConvPrefsStore, planMuteMigration, sessionIdOf } from '../preferences/index.ts'

/** A group as the account remembers it, with the mute of earlier builds. */
export interface GroupMembership {
  readonly groupId: string
  readonly muted?: boolean
}

export interface PreferenceStartPorts<Db>
  extends Pick<
    ConvPrefsStore,
    'advanceReadWatermark' | 'getPref' | 'isConvMuted' | 'loadConvPrefsForDid'
  > {
  persistable(): Db | null
  readCursor(db: Db, scope: string): Promise<{ cursor: string } | null>
  writeCursor(db: Db, scope: string, cursor: string, at: number): Promise<void>
  setPrefMuted: ConvPrefsStore['setMuted']
  allMyGroups(): readonly GroupMembership[]
}

/** Holds which mutes were carried over. They stay where they were, for other devices. */
const CARRIED_SCOPE = 'carried_mutes'

/** Carries what earlier builds kept beside the preferences over into them. */
export function createLegacyMigration<Db>(state: MessageState, ports: PreferenceStartPorts<Db>) {
  const idOf = (conversation: Conversation) => sessionIdOf(conversation, state.ownerDid)

  async function migrateMutes(memberships: readonly GroupMembership[]): Promise<void> {
    // A group can come in twice, by its conversation and by its membership; planMuteMigration puts
    // the ids in a set, so it is muted once. A muted membership without a conversation is passed
    // over, and a later run can still pick it up.
    const muted = [
      ...state.conversations.filter((conversation) => conversation.muted),
      ...memberships
        .filter((membership) => membership.muted)
        .flatMap(({ groupId }) => conversationOfGroup(state, groupId) ?? []),
    ]
    const db = ports.persistable()
    // Without a database the carried list can be neither read nor extended, so no mute is touched.
    if (muted.length === 0 || db === null) return
    const stored = await ports.readCursor(db, CARRIED_SCOPE)
    const carried = asList(parseJson(stored?.cursor ?? ''))
    // What the user has lifted since stays lifted.
    const legacy = muted
      .map((conversation) => ({ sessionId: idOf(conversation), muted: true }))
      .filter(({ sessionId }) => !carried.includes(sessionId))
    if (legacy.length === 0) return
    const { toMute, alreadyMuted } = planMuteMigration(legacy, ports.isConvMuted)
    // Mutes are set before the list is written. If that write fails, the next run finds the
    // sessions muted and skips them; in the other order, an end in between would lose the mutes.
    for (const sessionId of toMute) ports.setPrefMuted(sessionId, true)
    // Sessions that were muted already are noted too. With a and b carried and c muted in both
    // places, the list becomes a, b, c, and lifting c later is not undone.
    const next = [...carried, ...legacy.map(({ sessionId }) => sessionId)]
    await ports.writeCursor(db, CARRIED_SCOPE, JSON.stringify(next), state.serverTimeNow())
    if (toMute.length > 0) {
      console.log(`[chat] 静音归一 muted=${toMute.length} skipped=${alreadyMuted}`)
    }
  }

  function migrateWatermarks(): void {
    let moved = 0
    for (const conversation of state.conversations) {
      const sessionId = idOf(conversation)
      const { lastReadTs } = conversation
      // Moves a mark forward only: 90 against a stored 80 is carried over, 80 against 90 is not. A
      // conversation without a session id or a read time is left out.
      if (!sessionId || !lastReadTs || lastReadTs <= ports.getPref(sessionId).readWatermark)
        continue
      ports.advanceReadWatermark(sessionId, lastReadTs)
      moved++
    }
    if (moved > 0) console.log(`[chat] 已读水位归一 moved=${moved}`)
  }

  return async (memberships: readonly GroupMembership[]): Promise<void> => {
    try {
      await migrateMutes(memberships)
      migrateWatermarks()
    } catch (error) {
      console.warn('[chat] 静音归一失败(旧位仍在读侧兜底):', messageOf(error))
    }
  }
}
