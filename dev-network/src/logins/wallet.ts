import { fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { hex } from '../lib/bytes.ts'
import { badRequest } from '../lib/refusal.ts'
import { createWallet } from '../lib/wallet.ts'
import type { State } from '../state.ts'

/** What its owner does when the wallet shows a text to sign. */
export const WALLET_ANSWERS = ['sign', 'refuse', 'silent'] as const
export type WalletAnswer = (typeof WALLET_ANSWERS)[number]

export interface ToWallet {
  readonly answer: WalletAnswer
  readonly uri?: string
}

export type WalletOwner = ReturnType<typeof createWalletOwner>

/** Somebody's wallet, which starts when it first scans a code. */
export function createWalletOwner({ walletKey }: State, relayUrl: string) {
  let app: ReturnType<typeof open> | undefined
  let answer: WalletAnswer = 'sign'

  async function open() {
    const child = fork(join(import.meta.dirname, 'wallet-app.ts'), [relayUrl, hex(walletKey)], {
      execArgv: [],
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    })
    const gone = once(child, 'exit').then(() => {
      app = undefined
      return [{ failure: 'the wallet has ended' }]
    })
    async function heard(): Promise<void> {
      const [{ failure }] = await Promise.race([once(child, 'message'), gone])
      if (failure) throw badRequest(failure)
    }
    await heard()
    return { child, heard }
  }

  return {
    address: createWallet(walletKey).address,

    /** From now on, for a pairing that is there too. */
    async setAnswer(next: WalletAnswer): Promise<void> {
      answer = next
      const running = await app
      running?.child.send({ answer } satisfies ToWallet)
    },

    /** Scans the code that a program shows. Whatever the answer, it lets the program in. */
    async pair(uri: string): Promise<void> {
      app ??= open()
      const { child, heard } = await app
      child.send({ answer, uri } satisfies ToWallet)
      await heard()
    },

    async close(): Promise<void> {
      const running = await app?.catch(() => undefined)
      running?.child.kill()
    },
  }
}
