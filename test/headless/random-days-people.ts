import { messageStateOf } from '@quorl/app-core/api'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { immortal, type Life, mortal } from '../../packages/app-core/src/storage/testing/life.ts'
import { eventually } from './chats.ts'
import { type Desk, startDesk } from './desk.ts'
import { createDisk, createMachine } from './machine.ts'

export type Chance = ReturnType<typeof createChance>

/** Whatever is decided by it comes out the same for the same seed. */
export function createChance(seed: number) {
  let state = Math.imul(seed + 1, 0x9e3779b1)

  /** A whole number below this one. */
  function upTo(most: number): number {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) % most
  }

  return { upTo, pick: <T>(from: readonly T[]): T => from[upTo(from.length)] }
}

/** As if a start read so few rows of each chat. Most days bring fewer than it really reads. */
function keepNewest(desk: Desk, count: number): void {
  const state = messageStateOf(desk.core())
  for (const { id, messages, unreadAbove = [], lastReadTs = 0 } of state.snapshot()) {
    const above = messages.slice(0, -count)
    if (above.length === 0) continue
    const unread = above.filter(({ fromMe, ts }) => !fromMe && ts > lastReadTs)
    state.replace(id, (chat) => ({
      ...chat,
      messages: messages.slice(-count),
      hasMore: true,
      unreadAbove: [...unreadAbove, ...unread],
    }))
  }
}

export interface Home {
  readonly net: ServiceNetwork
  /** How many rows of each chat a program has at its start. */
  readonly rows: number
  /** The account is there, for the first time or again. */
  onStart(name: string, did: string, desk: Desk): void
}

export type Installation = Awaited<ReturnType<typeof install>>

/** A device of an account. Its program can die at any write, and comes back on the same disk. */
export async function install(
  { net, rows, onStart }: Home,
  name: string,
  emoji: string,
  phone: PhoneAccount,
) {
  const disk = createDisk()
  let running:
    | { readonly desk: Desk; readonly died: Promise<void>; lead(life: Life): void }
    | undefined
  let kill = async () => {}
  let doom: Pick<ReturnType<typeof mortal>, 'death' | 'isEnding'> | undefined
  let ended = Promise.resolve()
  /** While the program starts, or its user is at another account. */
  let absence: Promise<void> | undefined
  let other: PhoneAccount | undefined

  function end(desk: Desk): void {
    if (running?.desk !== desk) return
    running = undefined
    ended = kill()
  }

  /** Whatever account the program has come up with. */
  async function signIn(desk: Desk): Promise<void> {
    if (desk.account() !== phone.did) await desk.enroll(phone)
    await desk.data().ready
    keepNewest(desk, rows)
    onStart(name, phone.did, desk)
  }

  async function start(): Promise<void> {
    await ended
    let fate: Life = immortal
    const machine = createMachine({
      disk,
      life: { read: (make) => fate.read(make), write: (what, make) => fate.write(what, make) },
    })
    kill = machine.kill
    const desk = await startDesk(net, machine)
    const lead = (life: Life) => {
      fate = life
    }
    running = { desk, died: machine.killed, lead }
    await signIn(desk).catch((error) => {
      end(desk)
      throw error
    })
  }

  function beAbsent(during: () => Promise<void>): Promise<void> {
    absence ??= during().finally(() => {
      absence = undefined
    })
    return absence
  }
  await beAbsent(start)

  return {
    name,
    did: phone.did,
    /** What this person reacts with, and nobody else. */
    emoji,
    /** Nothing while the program is dead, or has another account. */
    desk: () => (absence === undefined ? running?.desk : undefined),
    /** Completes with the death of the program that runs now. */
    died: () => running?.died,

    /** On their phone. Their programs hear of it. */
    block: async (did: string): Promise<void> => net.phone.block(phone, did),
    unblock: async (did: string): Promise<void> => net.phone.unblock(phone, did),

    /** It can make so many more writes. */
    doom(writes: number, side: 'before' | 'after'): void {
      if (!running) return
      const { desk, lead } = running
      const { life, death, isEnding } = mortal(writes, side)
      doom = { death, isEnding }
      lead(life)
      void death.then((what) => {
        console.info(`${name} dies ${side} ${what}`)
        end(desk)
      })
    },

    /**
     * It lives on, if it is not about to end, and is back at its account. The process has one core
     * environment, which is gone for moments while an account is left: what others ask then fails.
     */
    async spare(): Promise<void> {
      if (doom?.isEnding()) await doom.death
      running?.lead(immortal)
      await absence?.catch(() => {})
    },

    /** Signs out, or goes to another account, and comes back: to all that was there. */
    async goAway(how: 'sign out' | 'switch'): Promise<void> {
      if (!running) return
      const { desk, died } = running
      async function goAndReturn(): Promise<void> {
        other ??= net.phone.createAccount()
        if (how === 'switch') await desk.enroll(other)
        else await desk.login.signOut(desk.identity)
        await signIn(desk)
      }
      await beAbsent(() => Promise.race([goAndReturn(), died])).catch((error) => {
        end(desk)
        throw error
      })
    },

    /** Its program ends, and nobody starts it. */
    async leave(): Promise<void> {
      if (running) end(running.desk)
      await ended
    },

    /** Dies, if it has not done so yet, and is started again. */
    async comeBack(): Promise<void> {
      if (running && !absence) end(running.desk)
      await eventually(async () => {
        await absence
        if (!running) await beAbsent(start)
      })
    },
  }
}
