import type { Fault, ServiceNetwork } from '@quorl/dev-network'
import { expect, it, vi } from 'vitest'
import { allSignedIn, openNetwork } from './chats.ts'
import { DEADLINE, type Desk, startDesk } from './desk.ts'
import {
  agree,
  cardOf,
  enterBy,
  found,
  groupsOf,
  join,
  type Kind,
  keysOf,
  managementOf,
  memberOf,
} from './groups.ts'
import { createMachine } from './machine.ts'
import { createChance } from './random-days-people.ts'
import { spyWithKeysOf } from './spy.ts'

/** One life again: `QUORL_SEED=7 npm test -- groups-lives`; with `QUORL_LIVES=30`, those after it too. */
const { QUORL_SEED, QUORL_LIVES = 1 } = process.env
const SEEDS = QUORL_SEED
  ? Array.from({ length: Number(QUORL_LIVES) }, (_, life) => Number(QUORL_SEED) + life)
  : [5, 12, 28, 502]

const STEPS = 30
const SLOW_MS = 1_500
const SILENT_MS = 1_000
/** For a machine that is busy with other tests. A text that waits for nothing takes far longer. */
const BUSY_MS = 2_500

/** What a text asks of its group's store. */
const ASKED = {
  group: ['/v1/groups/get', '/v1/groups/members/list'],
  privacy: ['/v1/privacy-groups/members/check', '/v1/privacy-groups/roster'],
}

/** The group's store, which can answer late or not at all. */
function createStore({ faults }: ServiceNetwork, kind: Kind) {
  let state: 'well' | 'slow' | 'silent' = 'well'
  let answersIn = 0
  let lasting: Fault[] = []

  return {
    get state() {
      return state
    },
    /** The most that a text waits for it. Nobody can tell at first that it is silent, not slow. */
    get limitMs() {
      return state === 'silent' ? Math.max(SILENT_MS, answersIn) : answersIn
    },
    turn(next: typeof state): void {
      for (const { lift } of lasting) lift()
      state = next
      if (next !== 'silent') answersIn = next === 'slow' ? SLOW_MS : 0
      const action = next === 'slow' ? { delay: SLOW_MS } : 'silent'
      lasting = next === 'well' ? [] : ASKED[kind].map((path) => faults.on({ path }, action))
    },
  }
}

interface Person {
  readonly name: string
  desk: Desk
  isRunning: boolean
  isIn: boolean
  /** How the keys stood when a text of theirs has waited last, since their program has started. */
  waitedAt?: string
}

it.each(SEEDS)(
  'waits for nothing and lets nobody read on who was removed, in life %i',
  async (seed) => {
    const kind: Kind = seed % 2 === 0 ? 'group' : 'privacy'
    const net = await openNetwork()
    const people: Person[] = (await allSignedIn(net, 5)).map(({ desk }, at) => ({
      name: ['alice', 'bob', 'carol', 'dave', 'eve'][at] ?? '',
      desk,
      isRunning: true,
      isIn: at < 3,
    }))
    const [owner, ...others] = people
    const alice = await found(owner.desk, kind)
    const { groupId } = alice
    for (const { desk } of others.slice(0, 2)) await join(alice, desk, kind)
    const card = await cardOf(alice, kind)
    const store = createStore(net, kind)
    const viewOf = ({ desk }: Person) => memberOf(desk, groupId)
    const present = () => people.filter(({ isIn, isRunning }) => isIn && isRunning)
    const group = () => net.state.groups.get(groupId) ?? net.state.privacyGroups.get(groupId)

    const texts: string[] = []
    const waits: string[] = []
    const spies: { readonly name: string; readonly since: number; read(): unknown[] }[] = []

    async function newestAt({ desk }: Person): Promise<number> {
      const held = await groupsOf(desk).services.keys.readGroupKeys(desk.data().accountDid, groupId)
      return held.at(-1)?.epoch ?? 0
    }
    const keysAt = async (who: Person) => `${await newestAt(who)} of ${group()?.epoch}`

    /** Whoever has come back to a normal group may have no key yet but those of an earlier stay. */
    async function hasPresentKey(who: Person): Promise<boolean> {
      const { joinedEpoch = 0 } = group()?.members.get(who.desk.data().accountDid) ?? {}
      return Math.max(1, await newestAt(who)) >= joinedEpoch
    }

    async function write(who: Person): Promise<void> {
      const view = viewOf(who)
      if ((await keysOf(view)).length === 0 || !view.permission().allowed) return
      const keys = await keysAt(who)
      const text = `text ${texts.length} by ${who.name}`
      const begunAt = performance.now()
      const mayLeave = await hasPresentKey(who)
      view.write(text)
      texts.push(text)
      if (!mayLeave) return
      await vi.waitFor(
        () => expect(view.rows().find((row) => row.text === text)?.status).toBe('sent'),
        { ...DEADLINE, interval: 20 },
      )
      const took = Math.round(performance.now() - begunAt)
      console.info(`${text}: ${took} ms, ${keys}, ${store.state}`)
      if (took <= store.limitMs + BUSY_MS) return
      // One text finds out that a key does not come, or the store is silent. No other waits for it.
      if (who.waitedAt === keys) waits.push(`${text}: ${took} ms, ${keys}, ${store.state}`)
      who.waitedAt = keys
    }

    async function come(who: Person): Promise<void> {
      console.info(`${who.name} comes`)
      await enterBy(card, who.desk)
      who.isIn = true
    }

    async function leave(who: Person): Promise<void> {
      console.info(`${who.name} leaves`)
      await managementOf(viewOf(who), kind).leave()
      who.isIn = false
    }

    async function remove(who: Person): Promise<void> {
      console.info(`${who.name} is removed`)
      const { texts: read } = await spyWithKeysOf(net, viewOf(who), kind)
      await managementOf(viewOf(owner), kind).remove(viewOf(who))
      who.isIn = false
      await agree(...present().map(viewOf))
      spies.push({ name: who.name, since: texts.length, read })
    }

    /** Ends their program, or starts it again and has them write before it has caught up. */
    async function turn(who: Person): Promise<void> {
      console.info(`${who.name} ${who.isRunning ? 'ends' : 'starts'}`)
      if (who.isRunning) {
        who.isRunning = false
        return who.desk.stop()
      }
      who.desk = await startDesk(net, createMachine(who.desk))
      await who.desk.data().ready
      who.isRunning = true
      who.waitedAt = undefined
      if (!who.isIn) return
      await viewOf(who).canWrite()
      await write(who)
    }

    for (let step = 0; step < STEPS; step++) {
      const chance = createChance(seed * STEPS + step)
      const who = chance.pick(others)
      const dice = chance.upTo(100)
      const isAble = who.isRunning && store.state !== 'silent'
      if (dice < 8) store.turn(chance.pick(['well', 'slow', 'silent']))
      else if (dice < 25) await turn(chance.pick(people))
      else if (dice < 45 && isAble && !who.isIn) await come(who)
      else if (dice < 30 && isAble && who.isIn) await leave(who)
      else if (dice < 45 && isAble && who.isIn && owner.isRunning) await remove(who)
      else if (present().length > 0) await write(chance.pick(present()))
    }

    expect(waits).toEqual([])
    const leaks = spies.flatMap(({ name, since, read }) => {
      const known = read()
      const later = texts.slice(since)
      return later.filter((text) => known.includes(text)).map((text) => `${name} reads ${text}`)
    })
    expect(leaks).toEqual([])
  },
  600_000,
)
