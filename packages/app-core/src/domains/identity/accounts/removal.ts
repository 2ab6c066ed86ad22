import { type IdentityContext, SIGNED_OUT } from './identity-context.ts'
import { shortHex, warning } from './log.ts'
import type { AccountLifecyclePorts } from './ports.ts'
import { AUTH_ID_KEY, AUTH_SESSION_KEY, isSameAccount } from './saved-identity.ts'
import type { SignIn } from './sign-in.ts'

export type RemovalResult = 'unknown' | 'push-unbind-failed' | 'ok'

/** Runs a step whose failure must not keep the others from running. */
const attempt = (label: string, step: () => Promise<unknown>): Promise<unknown> =>
  step().catch(warning(`[accounts] 移除身份:${label}失败(继续):`))

/** Wipes an account from this installation because its owner wants so. */
export function createRemoval(
  context: IdentityContext,
  ports: AccountLifecyclePorts,
  signIn: SignIn,
) {
  const { kv, accounts, deviceSession, secrets } = ports

  async function wipeGroups(did: string): Promise<void> {
    const groupIds = await ports.listGroupIds(did).catch((error) => {
      warning('[accounts] 移除身份:群列表读不出来,该身份的群钥会残留在 SecureStore:')(error)
      return []
    })
    for (const groupId of groupIds) {
      await attempt('清群钥环', () => secrets.clearGroupKeyRing(did, groupId))
      await attempt('清隐私群 gk', () => secrets.clearGk(did, groupId))
      await attempt('清隐私群邀请版本', () => secrets.clearPrivacyInviteVer(did, groupId))
    }
  }

  async function wipe(did: string, isCurrent: boolean): Promise<void> {
    await wipeGroups(did)
    await attempt('清备注 PDK', () => secrets.clearRemarkPdk(did))
    await attempt('privacy leave records', () => secrets.clearPrivacyLeaves(did))
    await attempt('clear wallet creation chain', () => secrets.clearWalletIdentity(did))
    await attempt('清两步验证标记', () => secrets.clearTwoFactor(did))
    ports.clearAccountScopedMemory(did)
    await attempt('清设备会话', () => deviceSession.clearForDid(did))
    await attempt('清拉取游标', () => ports.clearCursors(did))
    if (isCurrent) ports.clearCurrentSessionState()
    await attempt('删加密库', () => ports.deleteAccountDb(did))
    await attempt('avatar file cleanup', () => ports.removeAvatarFiles(did))
    accounts.remove(did)
  }

  return async function removeIdentity(did: string): Promise<RemovalResult> {
    await signIn.settled()
    const isSaved = accounts.list().some((account) => isSameAccount(account.did, did))
    if (!did || !isSaved) return 'unknown'
    const auth = context.auth()
    const isCurrent = auth.loggedIn && isSameAccount(auth.did, did)
    const next = isCurrent ? accounts.firstOtherThan(did) : null
    if (isCurrent) context.setCurrentIdentity(next?.did ?? null)
    if (!(await signIn.releasePush(did))) {
      if (isCurrent) context.setCurrentIdentity(did)
      return 'push-unbind-failed'
    }
    // First: a stop in between must not leave an account signed in whose device is gone.
    if (isCurrent) await attempt('清会话标记', () => kv.remove(AUTH_SESSION_KEY))
    await wipe(did, isCurrent)
    if (!isCurrent) return 'ok'

    if (next) {
      if (!(await deviceSession.activate(next.did).catch(() => false))) {
        console.warn(
          '[accounts] 切到下一个身份时本机无其设备会话,需重新登录该身份:',
          shortHex(next.did),
        )
      }
      signIn.login(next)
      return 'ok'
    }
    context.assignAuth(SIGNED_OUT)
    context.emitAuth()
    await attempt('清身份记录', () => kv.remove(AUTH_ID_KEY))
    return 'ok'
  }
}
