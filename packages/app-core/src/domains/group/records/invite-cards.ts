import {
  asList,
  asRecord,
  createListeners,
  createSerialQueue,
  didHex,
  messageOf,
} from '../../../lib/index.ts'
import type { Kv } from '../../../storage/index.ts'

/** What became of a card that the account has not joined through. */
export type InviteCardStatus = 'open' | 'pending' | 'revoked'

type Entries = ReadonlyMap<string, 'pending' | 'revoked'>

/** Answers whether the admission was taken into account. */
type FinishAdmission = () => boolean | Promise<boolean>

const usedKey = (did: string): string => `chat.invite_card_used.v1.${didHex(did)}`
const statusKey = (did: string): string => `chat.invite_card_status.v1.${didHex(did)}`

/** Where a group's application stands among the cards, whose ids hold no such character. */
const slotOf = (groupId: string): string => `\0application:${groupId.toLowerCase()}`

const parseUsed = (stored: unknown): readonly string[] =>
  asList(stored).filter((id) => typeof id === 'string')

function parseEntries(stored: unknown): Entries {
  const entries = new Map<string, 'pending' | 'revoked'>()
  for (const [name, status] of Object.entries(asRecord(stored))) {
    if (status === 'pending' || status === 'revoked') entries.set(name, status)
  }
  return entries
}

export type InviteCardState = ReturnType<typeof createInviteCardState>

/**
 * What became of the invitations that the account received as cards, and which groups have still to
 * decide about it. Only this device knows.
 */
export function createInviteCardState(kv: Pick<Kv, 'get' | 'set'>) {
  const inTurn = createSerialQueue()
  const inTurnOfUsed = createSerialQueue()
  /** The applications on their way, by account and group. */
  const applying = new Map<string, Promise<void>>()
  const listeners = createListeners<[]>((error) =>
    console.warn('[group-join] card listener failed:', messageOf(error)),
  )
  /** Whose cards are in memory. */
  let loaded: string | undefined
  let used: ReadonlySet<string> = new Set()
  let entries: Entries = new Map()

  const isLoaded = (did: string): boolean => loaded === didHex(did)

  const entriesOf = async (did: string): Promise<Entries> =>
    isLoaded(did) ? entries : parseEntries(await kv.get(statusKey(did)))

  /** `apply` answers whether it has changed anything. */
  const change = (
    did: string,
    apply: (next: Map<string, 'pending' | 'revoked'>) => boolean | Promise<boolean>,
  ): Promise<void> =>
    inTurn(async () => {
      const next = new Map(await entriesOf(did))
      if (!(await apply(next))) return
      if (isLoaded(did)) {
        entries = next
        listeners.emit()
      }
      await kv.set(statusKey(did), Object.fromEntries(next))
    })

  async function mark(did: string, cardId: string, status: 'pending' | 'revoked'): Promise<void> {
    if (!did || !cardId) return
    await change(did, (next) => {
      const before = next.get(cardId)
      const hasJoined = isLoaded(did) && used.has(cardId)
      if (hasJoined || before === 'pending' || before === status) return false
      next.set(cardId, status)
      return true
    })
  }

  async function hasPendingInviteApplication(did: string, groupId: string): Promise<boolean> {
    if (!did || !groupId) return false
    return (await entriesOf(did)).get(slotOf(groupId)) === 'pending'
  }

  async function apply(
    did: string,
    groupId: string,
    cardId: string,
    submit: () => Promise<unknown>,
  ): Promise<void> {
    await submit()
    await change(did, (next) => {
      next.set(slotOf(groupId), 'pending')
      if (cardId) next.set(cardId, 'pending')
      return true
    })
  }

  const applicationOf = (did: string, groupId: string): string => didHex(did) + slotOf(groupId)

  return {
    subscribe: listeners.add,

    hydrateInviteCardUsed: (did: string): Promise<void> =>
      inTurn(async () => {
        loaded = undefined
        used = new Set()
        entries = new Map()
        listeners.emit()
        await inTurnOfUsed(async () => {
          const stored = await Promise.all([kv.get(usedKey(did)), kv.get(statusKey(did))])
          used = new Set(parseUsed(stored[0]))
          entries = parseEntries(stored[1])
          loaded = didHex(did)
        })
        listeners.emit()
      }),

    /** The account joined through it. That counts before its status. */
    inviteCardUsed: (cardId: string): boolean => used.has(cardId),
    inviteCardLocalStatus: (cardId: string): InviteCardStatus => entries.get(cardId) ?? 'open',
    /** Whether the loaded account waits for the group's owner. */
    isApplying: (groupId: string): boolean => entries.has(slotOf(groupId)),

    markInviteCardPending: (did: string, cardId: string) => mark(did, cardId, 'pending'),
    markInviteCardRevoked: (did: string, cardId: string) => mark(did, cardId, 'revoked'),

    async markInviteCardUsed(did: string, cardId: string): Promise<void> {
      if (!did || !cardId) return
      await inTurnOfUsed(async () => {
        const before = isLoaded(did) ? used : new Set(parseUsed(await kv.get(usedKey(did))))
        if (before.has(cardId)) return
        const next = new Set([...before, cardId])
        if (isLoaded(did)) {
          used = next
          listeners.emit()
        }
        await kv.set(usedKey(did), [...next])
      })
    },

    hasPendingInviteApplication,

    /** Whoever was refused is never told, so they may apply again while one seems to wait. */
    submitInviteApplication(
      did: string,
      groupId: string,
      cardId: string,
      submit: () => Promise<unknown>,
    ): Promise<void> {
      const key = applicationOf(did, groupId)
      const application =
        applying.get(key) ?? apply(did, groupId, cardId, submit).finally(() => applying.delete(key))
      applying.set(key, application)
      return application
    },

    /** Of several that settle an application at once, only one finishes it. */
    async settlePendingInviteApplication(
      did: string,
      groupId: string,
      prepare: () => Promise<FinishAdmission | undefined>,
    ): Promise<void> {
      await applying.get(applicationOf(did, groupId))?.catch(() => {})
      if (!(await hasPendingInviteApplication(did, groupId))) return
      const finish = await prepare()
      if (!finish) return
      const slot = slotOf(groupId)
      await change(did, async (next) => next.has(slot) && (await finish()) && next.delete(slot))
    },
  }
}
