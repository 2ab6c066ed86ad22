import type { ServiceNetwork } from '@quorl/dev-network'
import { immortal, type Life, mortal } from '../../packages/app-core/src/storage/testing/life.ts'
import { connected, eventually } from './chats.ts'
import { type Desk, startDesk } from './desk.ts'
import { createMachine } from './machine.ts'

export type DoomableDesk = Awaited<ReturnType<typeof startDoomable>>

/**
 * A program that works like any other until it is told how many writes it has left. Only those with
 * such a name count: the rest are many, and what is tried does not hang on them.
 */
export async function startDoomable(
  net: ServiceNetwork,
  { disk }: Pick<Desk, 'disk'>,
  counted: RegExp,
) {
  let fate: Life = immortal
  const life: Life = {
    read: (make) => fate.read(make),
    write: (what, make) => (counted.test(what) ? fate.write(what, make) : fate.read(make)),
  }
  const machine = createMachine({ disk, life })
  const desk = await startDesk(net, machine)
  await connected(desk)

  return {
    desk,

    /**
     * Lets the work begin with so many writes left, and pulls the plug: true where it was cut off. It
     * waits by what it is given, or it would do so on into the next test.
     */
    async dieDuring(
      writes: number,
      work: (until: (check: () => void) => Promise<void>) => Promise<unknown>,
    ): Promise<boolean> {
      const { life: end, death } = mortal(writes)
      fate = end
      let isOver = false
      async function until(check: () => void): Promise<void> {
        await eventually(() => isOver || check())
        if (isOver) await new Promise(() => {})
      }
      const hasDied = await Promise.race([death.then(() => true), work(until).then(() => false)])
      isOver = true
      await machine.kill()
      return hasDied
    },
  }
}
