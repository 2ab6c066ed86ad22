/*
 * Assembles the account lifecycle from its parts for sign-in, sign-out, revocation, removal and
 * the wallet chain, which share one context and one set of ports. Two flows are written here.
 * `hydrateAuth` brings back the stored account at the start; `switchIdentity` releases the push
 * registration of the account that is left, activates the target's device and then signs it in. If
 * one of these steps is refused, the identity that was left is put back.
 */
import type { IdentityContext } from './identity-context.ts'
import { shortHex, warning } from './log.ts'
import type { AccountLifecyclePorts } from './ports.ts'
import { createRemoval } from './removal.ts'
import { createRevocation } from './revocation.ts'
import { AUTH_ID_KEY, AUTH_SESSION_KEY, isSameAccount, isSavedIdentity } from './saved-identity.ts'
import { createSignIn } from './sign-in.ts'
import { createSignOut } from './sign-out.ts'
import { createWalletChainRefresh } from './wallet-chain.ts'

export type SwitchResult = 'unknown' | 'same' | 'push-unbind-failed' | 'no-session' | 'ok'

export type AccountLifecycle = ReturnType<typeof createAccountLifecycle>

/**
 * Signs accounts in and out, switches between them and removes them. Callers run these operations
 * one at a time, and see to the device session of an account before they call `login`.
 */
export function createAccountLifecycle(context: IdentityContext, ports: AccountLifecyclePorts) {
  const { kv, accounts, deviceSession, telemetry } = ports
  const signIn = createSignIn(context, ports)
  const { signOutCurrentIdentity, signOutRemovedDevice } = createSignOut(context, ports, signIn)

  async function restoreAuth(): Promise<void> {
    const [flag, stored] = await telemetry.timed('authKv', () =>
      Promise.all([kv.get(AUTH_SESSION_KEY), kv.get(AUTH_ID_KEY)]),
    )
    // The stored identity counts only together with the session flag; without the flag it is
    // merely a leftover.
    const identity = flag && isSavedIdentity(stored) ? stored : null
    if (identity) {
      const { did } = identity
      // A rejection counts as having no device. The account is signed in all the same, but without
      // a device session.
      const activate = () => deviceSession.activate(did).catch(() => false)
      if (!(await telemetry.timed('activateSession', activate))) {
        await deviceSession.deactivate().catch(() => {})
        console.warn(
          '[auth] 本机没有当前身份的设备会话,已停用设备会话(需重新登录该身份):',
          shortHex(did),
        )
      }
      // Listeners run inside `emitAuth`, so the account's data and the new state have to be in
      // place before it.
      ports.restoreAccountData(did)
      context.assignAuth({ ...identity, loggedIn: true })
      context.emitAuth()
    } else {
      // A stop in the middle of a sign-in or sign-out may have left a device in use.
      await deviceSession.deactivate().catch(() => {})
    }
    await telemetry.timed('accounts', () => accounts.hydrate(identity))
  }

  return {
    login: signIn.login,
    logout: signIn.logout,
    signOutCurrentIdentity,
    signOutRemovedDevice,
    ...createRevocation(context, ports, signIn),
    removeIdentity: createRemoval(context, ports, signIn),
    refreshWalletCreationChain: createWalletChainRefresh(context, ports, signIn),
    nextIdentityAfter: accounts.firstOtherThan,

    async switchIdentity(did: string): Promise<SwitchResult> {
      const auth = context.auth()
      if (!did) return 'unknown'
      if (auth.loggedIn && isSameAccount(auth.did, did)) return 'same'
      // From here on the saved record is used, not the `did` that was passed in, so `login` also
      // gets its method and chain.
      const target = accounts.list().find((account) => isSameAccount(account.did, did))
      if (!target) return 'unknown'

      // The account whose messages are running goes before the signed-in one. If that is already
      // the target, or there is nobody, no push is released.
      const owner = ports.chatOwnerDid() ?? auth.did
      const leaving = owner && !isSameAccount(owner, did) ? owner : undefined
      if (leaving) {
        // The services are unbound from the account before its push goes. When the release fails,
        // this is the only thing to undo.
        context.setCurrentIdentity(null)
        if (!(await signIn.releasePush(leaving))) {
          context.setCurrentIdentity(leaving)
          return 'push-unbind-failed'
        }
      }
      if (!(await deviceSession.activate(target.did))) {
        // By now the push has been released, so it has to be registered again. The switch does not
        // wait for that.
        if (leaving) {
          context.setCurrentIdentity(leaving)
          void signIn.bindPush(leaving, '[push] 恢复推送登记失败:')
        }
        return 'no-session'
      }
      signIn.login(target)
      return 'ok'
    },

    /** These two enclose the sign-in of a further account. */
    async releasePushForAddIdentity(): Promise<'ok' | 'push-unbind-failed'> {
      const did = context.currentIdentity()
      // Without a current identity there is nothing to release, which counts as success.
      return did === null || (await signIn.releasePush(did)) ? 'ok' : 'push-unbind-failed'
    },
    async restorePushAfterAddIdentity(): Promise<void> {
      const did = context.currentIdentity()
      if (did !== null) await signIn.bindPush(did, '[push] 恢复推送登记失败:')
    },

    /** Once, at the start of the program. What cannot be read counts as signed out. */
    async hydrateAuth(): Promise<void> {
      const start = ports.serverTimeNow()
      // A failure is caught here, so the time is reported in that case too.
      await restoreAuth().catch(warning('[auth] restore failed:'))
      telemetry.markHydrateSub('hydrateAuth', ports.serverTimeNow() - start)
    },

    async getLocalIdentity(): Promise<unknown> {
      // Hands out the stored record unchecked, even while signed out; a failed read gives null.
      return kv.get(AUTH_ID_KEY).catch(() => null)
    },
  }
}
