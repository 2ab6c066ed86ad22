import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { immortal, type Life, mortal } from '../../packages/app-core/src/storage/testing/life.ts'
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

export type Installation = Awaited<ReturnType<typeof install>>

/** A device of an account. Its program can die at any write, and comes back on the same disk. */
export async function install(
  net: ServiceNetwork,
  name: string,
  emoji: string,
  phone: PhoneAccount,
  onStart: (did: string, desk: Desk) => void,
) {
  const disk = createDisk()
  let running: { readonly desk: Desk; doom(life: Life): void; kill(): Promise<void> } | undefined
  let starting: Promise<void> | undefined
  let ended = Promise.resolve()

  function end(desk: Desk): void {
    if (running?.desk !== desk) return
    ended = running.kill()
    running = undefined
  }

  async function start(): Promise<void> {
    await ended
    let fate: Life = immortal
    const machine = createMachine({
      disk,
      life: { read: (make) => fate.read(make), write: (what, make) => fate.write(what, make) },
    })
    const desk = await startDesk(net, machine)
    if (desk.account() === null) await desk.enroll(phone)
    await desk.data().ready
    onStart(phone.did, desk)
    const doom = (life: Life) => {
      fate = life
    }
    running = { desk, doom, kill: machine.kill }
  }
  await start()

  return {
    name,
    did: phone.did,
    /** What this person reacts with, and nobody else. */
    emoji,
    /** Nothing while the program is dead, or starts. */
    desk: () => running?.desk,

    /** It can make so many more writes. */
    doom(writes: number, side: 'before' | 'after'): void {
      if (!running) return
      const { desk, doom } = running
      const { life, death } = mortal(writes, side)
      doom(life)
      void death.then((what) => {
        console.info(`${name} dies ${side} ${what}`)
        end(desk)
      })
    },

    /** Dies, if it has not done so yet, and is started again. */
    async comeBack(): Promise<void> {
      if (running) end(running.desk)
      starting ??= start().finally(() => {
        starting = undefined
      })
      await starting
    },
  }
}
