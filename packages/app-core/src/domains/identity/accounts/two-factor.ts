import { createListeners, didHex } from '../../../lib/index.ts'
import type { Kv } from '../../../storage/index.ts'
import { warning } from './log.ts'

const keyFor = (did: string) => `security.two_factor.v1.${didHex(did)}`

export type TwoFactor = ReturnType<typeof createTwoFactor>

/** Whether the account shown last has a password of its own beside its login. */
export function createTwoFactor(kv: Pick<Kv, 'get' | 'set' | 'remove'>) {
  const listeners = createListeners<[]>(warning('[two-factor] listener failed:'))
  let enabled = false
  let generation = 0

  function show(next: boolean): void {
    generation++
    enabled = next
    listeners.emit()
  }

  return {
    async hydrateTwoFactor(did: string): Promise<void> {
      const asked = ++generation
      const stored = await kv.get(keyFor(did))
      if (asked === generation) show(stored === true)
    },
    async setTwoFactorEnabled(did: string, value: boolean): Promise<void> {
      show(value)
      await kv.set(keyFor(did), value)
    },
    clearTwoFactor: (did: string): Promise<void> => kv.remove(keyFor(did)),
    getSnapshot: () => enabled,
    subscribe: listeners.add,
  }
}
