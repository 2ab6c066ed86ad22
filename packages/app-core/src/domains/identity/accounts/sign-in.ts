import { messageOf } from '../../../lib/index.ts'
import { type IdentityContext, SIGNED_OUT } from './identity-context.ts'
import { warning } from './log.ts'
import type { AccountLifecyclePorts } from './ports.ts'
import {
  AUTH_ID_KEY,
  AUTH_SESSION_KEY,
  isSameAccount,
  type SavedIdentity,
} from './saved-identity.ts'

export type SignIn = ReturnType<typeof createSignIn>

/** Signing in and out in memory, with the writes that follow in the background. */
export function createSignIn(context: IdentityContext, ports: AccountLifecyclePorts) {
  const { kv, accounts, push, wallet } = ports
  /** Writes about who is signed in land in the order in which people decided. It never fails. */
  let pending: Promise<unknown> = Promise.resolve()

  const append = (write: () => Promise<unknown>): Promise<unknown> => {
    pending = pending.then(write)
    return pending
  }

  async function storeSignIn(identity: SavedIdentity): Promise<void> {
    // The flag comes last: a stop in between must not sign the account before this one in again.
    await kv.set(AUTH_ID_KEY, identity).catch(warning('[auth] 保存当前身份失败:'))
    await kv.set(AUTH_SESSION_KEY, true).catch(warning('[auth] 保存登录标记失败:'))
  }

  function rememberChain({ did, creationChain }: SavedIdentity): Promise<void> | undefined {
    if (!creationChain) return
    return wallet.remember(did, creationChain).catch((error) =>
      console.warn('[wallet-identity] save creation chain failed', {
        did,
        message: messageOf(error),
      }),
    )
  }

  function login({ method = 'restore', did, owner, walletId, creationChain }: SavedIdentity): void {
    ports.loadAccountData(did)
    const saved = accounts.list().find((account) => isSameAccount(account.did, did))
    const chain = method === 'wallet' ? (creationChain ?? saved?.creationChain) : undefined
    const identity: SavedIdentity = { did, method, owner, walletId, creationChain: chain }
    context.assignAuth({ loggedIn: true, ...identity })
    context.emitAuth()
    ports.resetSyncStatus()
    const remembered = rememberChain(identity)
    void append(() => Promise.all([storeSignIn(identity), remembered]))
    accounts.upsert(identity)

    const before = context.currentIdentity()
    context.setCurrentIdentity(did)
    if (before !== null && !isSameAccount(before, did)) {
      push.unbind(before).catch(warning('[push] login:删除旧身份推送登记失败:'))
    }
  }

  return {
    login,
    append,
    /** Waits until all that was decided before is stored. */
    settled: () => pending,

    logout(): void {
      const leaving = ports.chatOwnerDid() ?? context.auth().did
      const bound = context.currentIdentity()
      context.assignAuth(SIGNED_OUT)
      context.setCurrentIdentity(null)
      if (leaving) {
        if (bound !== null) {
          push.unbind(bound).catch(warning('[push] 退出登录删除推送登记失败:'))
        }
        push.clearNotifications().catch(warning('[push] 登出清理通知失败:'))
      }
      ports.clearSessionState()
      context.emitAuth()
      void append(() => kv.remove(AUTH_SESSION_KEY).catch(() => {}))
    },

    /** False while notifications for the account would still arrive. */
    async releasePush(did: string): Promise<boolean> {
      try {
        return (await push.unbind(did)) !== 'retry'
      } catch (error) {
        warning('[push] 删除推送登记异常:')(error)
        return false
      }
    },

    bindPush: (did: string, what: string): Promise<void> => push.bind(did).catch(warning(what)),

    /** Whether this very sign-in still holds, once all that was decided before is stored. */
    async stillHolds(did: string, gen: number): Promise<boolean> {
      const holds = () => {
        const auth = context.auth()
        const isSame = auth.loggedIn && auth.did !== '' && isSameAccount(auth.did, did)
        return isSame && context.authGeneration() === gen
      }
      if (!holds()) return false
      await pending
      return holds()
    },
  }
}
