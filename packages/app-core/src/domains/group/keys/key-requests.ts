import type { ServerClock } from '../../../gateways/index.ts'
import { asNumber, asRecord, createKeyedQueue, didKey, messageOf } from '../../../lib/index.ts'
import type { Kv } from '../../../storage/index.ts'

const FIRST_REPLY_WAIT = 60_000
export const MAX_REPLY_WAIT = 3_600_000

const CURRENT = 'current:'
/** What is asked of the owner right after joining. */
export const JOIN_NEED = 'current:join'

/** One for each epoch of the store while no key is here at all: `epochNeed` for a single key. */
export const currentNeed = (storeEpoch: number): string => `${CURRENT}${storeEpoch}`

/** When a peer was asked last, and how long their answer is waited for. */
interface Asked {
  readonly sentAt: number
  readonly delay: number
}

interface Round {
  /** The device and its group. */
  readonly scope: string
  readonly need: string
  readonly candidates: readonly string[]
  stillNeeded(): boolean | Promise<boolean>
  /** Answers the request's number: nobody was asked where there is none. */
  publish(peerDid: string): Promise<number | null>
  readonly waitCap?: number
}

export interface KeyRequestPorts extends Pick<ServerClock, 'serverTimeNow'> {
  chatKv(): Pick<Kv, 'get' | 'set' | 'remove'>
}

const keyOf = (scope: string): string => `gkrecover.requests.v1.${scope}`

function askedFrom(stored: unknown): Asked | undefined {
  const { sentAt, delay } = asRecord(stored)
  return typeof sentAt === 'number' ? { sentAt, delay: asNumber(delay) } : undefined
}

export type GroupKeyRequests = ReturnType<typeof createKeyRequests>

/** Whom a device has asked for a group's keys. Nobody is asked again before they could answer. */
export function createKeyRequests({ chatKv, serverTimeNow }: KeyRequestPorts) {
  const inTurn = createKeyedQueue()
  /** Who was asked for whatever they have, until which epoch. An answer may bring two keys. */
  const answering = new Map<string, { readonly peers: readonly string[]; readonly upTo: number }>()
  const warn = (what: string) => (error: unknown) =>
    console.warn(`[group-key-requests] ${what}:`, messageOf(error))

  const read = async (scope: string) => asRecord(await chatKv().get(keyOf(scope)))

  async function ask(round: Round): Promise<boolean> {
    const { scope, need, candidates, waitCap = MAX_REPLY_WAIT } = round
    const stored = await read(scope).catch(warn('retry state read failed'))
    const needs: Record<string, unknown> = { ...stored }
    const peers: Record<string, unknown> = { ...asRecord(needs[need]) }
    const atJoin = need.startsWith(CURRENT) ? asRecord(needs[JOIN_NEED]) : {}
    let hasTried = false
    for (const did of new Map(candidates.map((did) => [didKey(did), did])).values()) {
      const peer = didKey(did)
      const prior = askedFrom(peers[peer] ?? atJoin[peer])
      const now = serverTimeNow()
      const age = prior ? now - prior.sentAt : -1
      if (prior && age >= 0 && age < Math.min(prior.delay, waitCap)) continue
      if (!(await round.stillNeeded())) break
      const seq = await round.publish(did)
      hasTried = true
      if (seq === null || seq < 0) continue
      const delay = Math.min(waitCap, prior ? prior.delay * 2 : FIRST_REPLY_WAIT)
      peers[peer] = { sentAt: now, delay }
      needs[need] = peers
      await chatKv().set(keyOf(scope), needs).catch(warn('retry state write failed'))
    }
    return hasTried
  }

  return {
    /** Whether anybody was asked. */
    round: (round: Round): Promise<boolean> => inTurn(round.scope, () => ask(round)),

    /** Whether a peer was asked for the key of that epoch. */
    hasAsked: (scope: string, did: string, epoch: number): Promise<boolean> =>
      inTurn(scope, async () => didKey(did) in asRecord((await read(scope))[`${epoch}`])),

    /** Whether a peer may still be answering a device that had no key at all. */
    isAnswering: (scope: string, did: string, epoch: number): Promise<boolean> =>
      inTurn(scope, () => {
        const { peers = [], upTo = -1 } = answering.get(scope) ?? {}
        return epoch <= upTo && peers.includes(didKey(did))
      }),

    /** The key of that epoch has come, while the group was at `storeEpoch`. */
    received: (scope: string, epoch: number, storeEpoch: number): Promise<void> =>
      inTurn(scope, async () => {
        const needs = Object.entries(await read(scope))
        if (needs.length === 0) return
        const current = needs.filter(([need]) => need.startsWith(CURRENT))
        const peers = current.flatMap(([, asked]) => Object.keys(asRecord(asked)))
        if (peers.length > 0) answering.set(scope, { peers, upTo: storeEpoch })
        const left = needs.filter(([need]) => !need.startsWith(CURRENT) && need !== `${epoch}`)
        if (left.length === 0) await chatKv().remove(keyOf(scope))
        else await chatKv().set(keyOf(scope), Object.fromEntries(left))
      }),

    /** Whoever joins again asks everybody again. */
    rejoined: (scope: string): Promise<void> =>
      inTurn(scope, () =>
        chatKv().remove(keyOf(scope)).catch(warn('clear previous membership failed')),
      ),
  }
}
