import { messageOf } from '../../../../lib/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'

interface Gate {
  readonly did: string
  readonly ready: Promise<unknown>
}

/** Nothing that comes for an account is looked at before it is known whose messages it takes. */
export function createBlockListGate(sameAccount: (session: DeviceSession) => boolean) {
  let gate: Gate | undefined

  return {
    setBlockListGate(did: string, ready: Promise<unknown>): void {
      // Whoever waits hears of a failure; nobody may be waiting yet.
      ready.catch(() => {})
      gate = { did, ready }
    },

    removeBlockListGate(): void {
      gate = undefined
    },

    /** False where the messages stay at the store for now. */
    async waitForBlockList(session: DeviceSession): Promise<boolean> {
      let passed: Gate | undefined
      while (gate && gate !== passed) {
        const current: Gate = gate
        if (current.did !== session.did) return false
        try {
          await current.ready
        } catch (error) {
          console.warn('[relay-service] 屏蔽名单未就绪，暂缓消息处理:', messageOf(error))
          return false
        }
        passed = current
      }
      return sameAccount(session)
    },
  }
}
