import type { IdentityContext } from './identity-context.ts'
import { shortHex, warning } from './log.ts'
import type { AccountLifecyclePorts } from './ports.ts'
import { AUTH_ID_KEY, AUTH_SESSION_KEY, isSameAccount } from './saved-identity.ts'
import type { SignIn } from './sign-in.ts'

export type SignOutResult =
  | { readonly kind: 'welcome' }
  | { readonly kind: 'switched'; readonly did: string }
  /** Nothing has changed. */
  | { readonly kind: 'push-unbind-failed' }

/** Leaves the signed-in account for the next saved one whose device is here. */
export function createSignOut(
  context: IdentityContext,
  ports: AccountLifecyclePorts,
  signIn: SignIn,
) {
  const { kv, accounts, deviceSession, push } = ports

  /** Keeps the keys, so that the account can come back as the same device. */
  async function suspend(did: string): Promise<void> {
    try {
      await kv.remove(AUTH_SESSION_KEY)
      await deviceSession.suspend(did)
    } catch (error) {
      context.setCurrentIdentity(did)
      await kv.set(AUTH_SESSION_KEY, true).catch(warning('[auth] 保存登录标记失败:'))
      await signIn.bindPush(did, '[push] sign-out rollback failed:')
      throw error
    }
  }

  async function leave(did: string, isRemoved: boolean): Promise<void> {
    accounts.remove(did)
    if (isRemoved) await deviceSession.clearForDid(did)
  }

  async function leaveFor(did: string, isRemoved: boolean): Promise<SignOutResult> {
    context.setCurrentIdentity(null)
    if (!isRemoved && !(await signIn.releasePush(did))) {
      context.setCurrentIdentity(did)
      return { kind: 'push-unbind-failed' }
    }
    await push.clearNotifications().catch(warning('[accounts] 退出身份清理通知失败:'))
    if (!isRemoved) await suspend(did)
    ports.stopOutbox()

    for (const next of accounts.list().filter((account) => !isSameAccount(account.did, did))) {
      if (await deviceSession.activate(next.did)) {
        signIn.login(next)
        await leave(did, isRemoved)
        await signIn.settled()
        await accounts.flush()
        return { kind: 'switched', did: next.did }
      }
      console.warn('[accounts] 自动切换跳过无设备会话的身份:', shortHex(next.did))
      accounts.remove(next.did)
    }

    signIn.logout()
    await leave(did, isRemoved)
    await deviceSession.deactivate()
    await kv.remove(AUTH_ID_KEY)
    await kv.remove(AUTH_SESSION_KEY)
    await accounts.flush()
    return { kind: 'welcome' }
  }

  return {
    async signOutCurrentIdentity(): Promise<SignOutResult> {
      const { loggedIn, did } = context.auth()
      if (!loggedIn || !did) return { kind: 'welcome' }
      await signIn.settled()
      return leaveFor(did, false)
    },

    /** For a device that the account no longer has. "stale" when another sign-in came in between. */
    async signOutRemovedDevice(
      did: string,
      gen: number,
    ): Promise<'stale' | 'switched' | 'welcome'> {
      if (!(await signIn.stillHolds(did, gen))) return 'stale'
      const { kind } = await leaveFor(context.auth().did, true)
      return kind === 'switched' ? kind : 'welcome'
    },
  }
}
