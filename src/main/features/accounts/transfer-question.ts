import { shortDid } from '@quorl/app-core/lib'
import type { AccountsCommand, AccountsDialog } from '../../../bridge/accounts/index.ts'
import type { DesktopSession } from '../../../bridge/index.ts'
import type { AccountActions } from './account-actions.ts'
import { rowIdOf } from './account-rows.ts'
import { refuse } from './failures.ts'

export interface TransferQuestionPorts {
  readonly session: DesktopSession
  readonly actions: Pick<AccountActions, 'cancelTransfers' | 'hasTransfers' | 'holdTransfers'>
  /** Whether nothing else is being asked or done. */
  isFree(): boolean
  show(dialog: AccountsDialog): void
}

/** A sign-in that would lead to another account. */
export interface Departure {
  readonly did: string
  /** Names it; there is one at a time. */
  readonly signal: AbortSignal
  /** Also ends with the visit to the settings. */
  readonly wanted: AbortSignal
  assertWanted(): void
}

const nothing = () => {}

/** Before a sign-in leaves the account, the user decides about what that still sends. */
export function createTransferQuestion(ports: TransferQuestionPorts) {
  const { session, actions, isFree, show } = ports
  let holder: AbortSignal | undefined
  let release = nothing
  let answer: ((isAgreed: boolean) => void) | undefined

  function letPass(): void {
    release()
    release = nothing
  }

  async function ask(wanted: AbortSignal): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const withdraw = () => resolve(false)
    wanted.addEventListener('abort', withdraw)
    answer = resolve
    try {
      return await promise
    } finally {
      answer = undefined
      wanted.removeEventListener('abort', withdraw)
    }
  }

  function end(): void {
    answer?.(false)
    letPass()
    holder = undefined
  }

  return {
    end,
    isOpen: () => holder !== undefined,

    answer(action: AccountsCommand['action']): void {
      const isAnswer = action === 'confirm' || action === 'cancel'
      if (isAnswer && answer) answer(action === 'confirm')
      else refuse('ERR_BUSY')
    },

    /** Completes when the account may be left. What it sends is held back until `finish`. */
    async settle({ did, signal, wanted, assertWanted }: Departure): Promise<void> {
      if (holder === signal) return
      if (holder || !isFree()) refuse('ERR_BUSY')
      release = actions.holdTransfers(session)
      holder = signal
      const identityId = rowIdOf(did)
      const isSending = await actions.hasTransfers(session)
      assertWanted()
      if (isSending) {
        letPass()
        show({ kind: 'pending-transfers', action: 'switch', identityId })
        const isAgreed = await ask(wanted)
        assertWanted()
        if (!isAgreed) refuse('ERR_LOGIN_SWITCH_CANCELLED')
        release = actions.holdTransfers(session)
      }
      show({ kind: 'working', action: 'switch', identityId, fallbackTitle: shortDid(did) })
      if (isSending) await actions.cancelTransfers(session)
      assertWanted()
    },

    finish(signal: AbortSignal): void {
      if (holder !== signal) return
      end()
      show({ kind: 'none' })
    },
  }
}
