import { messageOf, type WalletCreationChain } from '../../../lib/index.ts'
import type { IdentityContext } from './identity-context.ts'
import type { AccountLifecyclePorts } from './ports.ts'
import { AUTH_ID_KEY } from './saved-identity.ts'
import type { SignIn } from './sign-in.ts'

/** Keeps what is known of a wallet account's chain in step with the account's other devices. */
export function createWalletChainRefresh(
  context: IdentityContext,
  { kv, accounts, wallet }: AccountLifecyclePorts,
  { append }: SignIn,
) {
  let running: { gen: number; done: Promise<void> } | undefined

  async function sync(gen: number): Promise<void> {
    const { did, creationChain } = context.auth()
    const isActive = () => {
      const { loggedIn, did: current } = context.auth()
      return loggedIn && current === did && context.authGeneration() === gen
    }
    const warn = (what: string) => (error: unknown) =>
      console.warn(`[wallet-identity] ${what}`, { did, message: messageOf(error) })

    const apply = (chain: WalletCreationChain) => {
      const { loggedIn, ...identity } = context.auth()
      if (!isActive() || identity.creationChain === chain) return
      const next = { ...identity, creationChain: chain }
      context.assignAuth({ loggedIn, ...next })
      context.notifyAuthListeners()
      accounts.upsert(next)
      void append(async () => {
        if (!isActive()) return
        await kv.set(AUTH_ID_KEY, next).catch(warn('save restored identity failed'))
      })
    }
    await wallet
      .syncCreationChain(did, creationChain, apply, isActive)
      .catch(warn('sync failed; retaining local chain'))
  }

  return function refreshWalletCreationChain(): Promise<void> {
    const { loggedIn, method } = context.auth()
    if (!loggedIn || method !== 'wallet') return Promise.resolve()
    const gen = context.authGeneration()
    if (running?.gen === gen) return running.done
    const flight = { gen, done: Promise.resolve() }
    running = flight
    flight.done = sync(gen).finally(() => {
      if (running === flight) running = undefined
    })
    return flight.done
  }
}
