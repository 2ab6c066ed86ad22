import type { AppCore } from '@quorl/app-core/api'
import { type ChatMessage, rowOf } from '@quorl/app-core/domains/message'
import { classifyLightPushFailure } from '@quorl/app-core/gateways'
import { asList, asRecord, hasCode, messageOf, parseJson, singleFlight } from '@quorl/app-core/lib'
import { createConvPrefDao } from '@quorl/persistence/dao'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { ChatActions, ConversationData } from '../data/index.ts'

const SCOPE = 'begun_changes'

interface BegunChange {
  readonly conversationId: string
  readonly messageId: string
  readonly kind: 'edit' | 'add' | 'remove'
  /** The new text, or the emoji. */
  readonly value: string
  readonly begunAt: number
}

const isBegunChange = (change: unknown): change is BegunChange => {
  const { conversationId, messageId, kind, value, begunAt } = asRecord(change)
  return (
    [conversationId, messageId, value].every((field) => typeof field === 'string') &&
    ['edit', 'add', 'remove'].includes(String(kind)) &&
    typeof begunAt === 'number'
  )
}

/** Whether there is nothing left to do. Another device may have edited the message since. */
function isSettled(row: ChatMessage | undefined, { kind, value, begunAt }: BegunChange): boolean {
  if (!row) return true
  if (kind === 'edit') return (row.editedAt ?? 0) >= begunAt
  return Boolean(row.reactions?.me?.includes(value)) === (kind === 'add')
}

/** Refused, or there is nobody left who could read it: trying again would change nothing. */
const FINAL = ['ERR_FORBIDDEN', 'ERR_NO_DEVICES'] as const

/** Neither this program nor the relay has refused it, so it may leave in a while. */
const isCutOff = (error: unknown): boolean =>
  !hasCode(error, ...FINAL, 'ERR_GROUP_MUTED', 'ERR_GROUP_KEY_MISSING') &&
  classifyLightPushFailure(error) === 'unknown'

export interface BegunChangesPorts {
  readonly core: { readonly messages: Pick<AppCore['messages'], 'getConversation'> }
  readonly data: Pick<ConversationData, 'serverTimeNow'> & {
    readonly database: Pick<ConversationData['database'], 'dbWrite' | 'getAccountDb'>
    readonly messages: Pick<ConversationData['messages'], 'findStoredRows' | 'flushWrites'>
  }
  /** Answers when everything is here that was sent before; below 0 where it was not fetched. */
  syncOffline(): Promise<number>
}

/**
 * Others have an edit or a reaction before this device stores it. Each is noted until then, and
 * made again after a restart: otherwise its author alone might never see it.
 */
export function createBegunChanges(
  actions: Pick<ChatActions, 'edit' | 'react'>,
  { core, data, syncOffline }: BegunChangesPorts,
) {
  const { database, messages, serverTimeNow } = data
  const { readCursor, writeCursor } = createConvPrefDao(database.dbWrite)
  let changes: readonly BegunChange[] = []
  /** Those that show here, and are not known to be on the disk. */
  let shown: readonly BegunChange[] = []
  /** Those of an earlier run. */
  let reading: Promise<readonly BegunChange[]> | undefined
  let isStopped = false

  async function read(): Promise<readonly BegunChange[]> {
    const db = database.getAccountDb()
    const stored = db && (await readCursor(db, SCOPE))
    changes = asList(parseJson(stored?.cursor ?? '')).filter(isBegunChange)
    return changes
  }

  function earlier(): Promise<readonly BegunChange[]> {
    reading ??= read()
    return reading
  }

  async function keep(next: readonly BegunChange[]): Promise<void> {
    changes = next
    const db = database.getAccountDb()
    if (db) await writeCursor(db, SCOPE, JSON.stringify(next), serverTimeNow())
  }

  const logFailure = (error: unknown): void =>
    console.warn('[chat] begun changes not stored:', messageOf(error))

  const forget = (...made: readonly BegunChange[]): Promise<void> =>
    keep(changes.filter((change) => !made.includes(change))).catch(logFailure)

  /** With those before it that a full disk had refused: made again, one could undo a later one. */
  async function forgetOnceStored(change: BegunChange): Promise<void> {
    shown = [...shown, change]
    const made = shown
    if (!(await messages.flushWrites())) return
    shown = shown.filter((each) => !made.includes(each))
    await forget(...made)
  }

  const make = ({ conversationId, messageId, kind, value }: BegunChange): Promise<void> =>
    kind === 'edit'
      ? actions.edit(conversationId, messageId, value)
      : actions.react(conversationId, messageId, value, kind === 'add')

  async function begin(change: Omit<BegunChange, 'begunAt'>): Promise<void> {
    const begun = { ...change, begunAt: serverTimeNow() }
    await earlier()
      .then(() => keep([...changes, begun]))
      .catch(logFailure)
    try {
      await make(begun)
    } catch (error) {
      // Who closes the program never hears that it failed.
      if (!isStopped) void forget(begun)
      throw error
    }
    void forgetOnceStored(begun)
  }

  async function makeAgain(change: BegunChange): Promise<void> {
    const { conversationId, messageId } = change
    const row =
      rowOf(core.messages.getConversation(conversationId), messageId) ??
      (await messages.findStoredRows(conversationId, [messageId]))[0]
    try {
      if (!isSettled(row, change)) await make(change)
      await forgetOnceStored(change)
    } catch (error) {
      console.warn('[chat] begun change not made again:', messageOf(error))
      if (hasCode(error, ...FINAL)) await forget(change)
      if (isCutOff(error)) throw error
    }
  }

  return {
    edit: (conversationId: string, messageId: string, value: string): Promise<void> =>
      begin({ conversationId, messageId, kind: 'edit', value }),

    react: (conversationId: string, messageId: string, value: string, selected: boolean) =>
      begin({ conversationId, messageId, kind: selected ? 'add' : 'remove', value }),

    /** Fails where it has to be called again. */
    catchUp: singleFlight<void, void>(async () => {
      const left = (await earlier()).filter((change) => changes.includes(change))
      if (left.length === 0) return
      if ((await syncOffline()) < 0) throw new DesktopSessionError('ERR_OFFLINE')
      const failed = new Map<string, unknown>()
      for (const change of left) {
        if (isStopped) return
        if (failed.has(change.messageId)) continue // a later one must not leave before it
        await makeAgain(change).catch((error) => failed.set(change.messageId, error))
      }
      for (const error of failed.values()) throw error
    }),

    stop(): void {
      isStopped = true
    },
  }
}
