import { AppCoreError, messageOf } from '../../../lib/index.ts'
import { type IdentityContext, SIGNED_OUT } from './identity-context.ts'
import { shortHex, warning } from './log.ts'
import type { AccountLifecyclePorts } from './ports.ts'
import { AUTH_ID_KEY, AUTH_SESSION_KEY, isSameAccount } from './saved-identity.ts'
import type { SignIn } from './sign-in.ts'
import type { SignOutResult } from './sign-out.ts'

/** Work that has begun, by the name under which its failure is logged. */
type Stages = Record<string, Promise<unknown>>

type RevocationResult = Exclude<SignOutResult, { kind: 'push-unbind-failed' }>

/** Signs out of an account that no longer exists anywhere, and wipes what is sealed for it. */
export function createRevocation(
  context: IdentityContext,
  ports: AccountLifecyclePorts,
  signIn: SignIn,
) {
  const { kv, accounts, deviceSession, secrets } = ports

  const currentResult = (): RevocationResult => {
    const { loggedIn, did } = context.auth()
    return loggedIn ? { kind: 'switched', did } : { kind: 'welcome' }
  }

  /** A load that is still running could open the deleted database again. */
  async function deleteDatabase(did: string, load: Promise<unknown>): Promise<void> {
    await load.catch((error) =>
      console.warn('[accounts] revoke waiting for local load failed', {
        did,
        message: messageOf(error),
      }),
    )
    await ports.deleteAccountDb(did)
  }

  /** Every stage runs to its end, whatever becomes of the others. */
  async function wipe(did: string, first: Stages, load: Promise<unknown>): Promise<void> {
    const stages = { ...first }
    if (did) {
      accounts.remove(did)
      ports.clearAccountScopedMemory(did)
      stages['device-session'] = deviceSession.clearForDid(did, { strict: true })
      stages['remark-key'] = secrets.clearRemarkPdk(did)
      stages['wallet-identity'] = secrets.clearWalletIdentity(did)
      stages.database = deleteDatabase(did, load)
      stages['avatar-files'] = ports.removeAvatarFiles(did)
    }
    stages.accounts = accounts.flush()
    const failures: unknown[] = []
    const settling = Object.entries(stages).map(([stage, done]) =>
      done.catch((error) => {
        failures.push(error)
        console.warn('[accounts] revoke cleanup failed', { did, stage, message: messageOf(error) })
      }),
    )
    await Promise.all(settling)
    if (failures.length > 0) {
      throw new AppCoreError('ERR_REVOKE_LOCAL_CLEANUP', 'data of the account is left', failures)
    }
  }

  /** A sign-in that came first keeps its keys. */
  function clearAuth(gen: number): Promise<void> {
    const cleared = signIn.settled().then(async () => {
      for (const key of [AUTH_ID_KEY, AUTH_SESSION_KEY]) {
        if (context.authGeneration() === gen) await kv.remove(key)
      }
    })
    void signIn.append(() => cleared.catch(warning('[accounts] 注销清理登录标记失败:')))
    return cleared
  }

  /** Nobody is signed in when this returns; its promise ends with the clean-up. */
  function revokeIdentity(): Promise<void> {
    const did = ports.chatOwnerDid() ?? context.auth().did
    context.assignAuth(SIGNED_OUT)
    context.setCurrentIdentity(null)
    ports.clearRevokedSessionState()
    context.emitAuth()
    const auth = clearAuth(context.authGeneration())
    return wipe(did, { auth }, ports.localAccountDataLoad())
  }

  async function switchFrom(gen: number): Promise<RevocationResult> {
    for (const next of accounts.list()) {
      const isActive = await deviceSession.activate(next.did)
      if (context.authGeneration() !== gen) return currentResult()
      if (isActive) {
        signIn.login(next)
        await signIn.settled()
        await accounts.flush()
        return { kind: 'switched', did: next.did }
      }
      console.warn('[accounts] 注销后跳过无设备会话的身份:', shortHex(next.did))
    }
    return { kind: 'welcome' }
  }

  return {
    revokeIdentity,

    async revokeIdentityAndSwitch(did: string): Promise<RevocationResult> {
      try {
        const auth = context.auth()
        if (!auth.loggedIn || !isSameAccount(auth.did, did)) {
          await wipe(did, {}, Promise.resolve())
          return currentResult()
        }
        const cleanup = revokeIdentity()
        const gen = context.authGeneration()
        await cleanup
        return context.authGeneration() === gen ? await switchFrom(gen) : currentResult()
      } catch (error) {
        console.warn('[accounts] revoke completion failed', { did, message: messageOf(error) })
        return currentResult()
      }
    },

    async signOutRevokedAccount(did: string, gen: number): Promise<'stale' | 'welcome'> {
      if (!(await signIn.stillHolds(did, gen))) return 'stale'
      const cleanup = revokeIdentity()
      const revokedGen = context.authGeneration()
      await cleanup.catch(warning('[accounts] revoked account cleanup failed:'))
      const isOver = !context.auth().loggedIn && context.authGeneration() === revokedGen
      return isOver ? 'welcome' : 'stale'
    },
  }
}
