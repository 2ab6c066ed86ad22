import { settledWithin } from '@quorl/app-core/lib'
import { createDesktopExternalAuth, type ExternalAuthPorts } from './external/external-auth.ts'
import { createExternalLoginFlow } from './external/external-login.ts'
import { createDesktopLoginRecovery } from './external/login-recovery.ts'
import { desktopRecoveryProfile } from './external/recovery-profile.ts'
import {
  createSettingsLogin,
  type SettingsLoginPorts,
  type SettingsVisit,
} from './settings-login.ts'

export interface ExternalLoginsPorts
  extends ExternalAuthPorts,
    Pick<SettingsLoginPorts, 'identity' | 'login' | 'storage'> {
  /** Whether this device was removed from its account, which the user has still to confirm. */
  removalPending(): boolean
}

const GOODBYE_MS = 1000

/** Signing in with Google, Apple or a wallet, wherever the program offers it. */
export function createExternalLogins(ports: ExternalLoginsPorts) {
  const { identity, login, storage, removalPending } = ports
  const { owner } = identity
  const profile = desktopRecoveryProfile(login.config)
  const auth = createDesktopExternalAuth(ports, profile)
  const isWelcome = () => owner.ready && owner.session().account === null

  const welcomeLogin = createExternalLoginFlow({
    auth,
    recovery: createDesktopLoginRecovery({ storage, login, profile }),
    session: owner.session,
    now: login.services.clock.serverTimeNow,
    canStart: () => isWelcome() && !removalPending(),
    async activate({ identity: saved, session }, signal) {
      await login.activate(identity, { saved, session, signal })
      return 'signed-in'
    },
  })
  /** The account is gone again, whoever has ended it. */
  const stopFollowing = owner.onChange(() => {
    if (isWelcome() && welcomeLogin.isCompleted()) welcomeLogin.reset()
  })

  return {
    /** Of the welcome page. */
    welcomeLogin,

    /** Start the page with the clients of these logins. */
    switches: [
      '--quorl-external-login',
      ...(profile.appleAvailable ? ['--quorl-apple-login'] : []),
    ],

    /** For one visit to the accounts in the settings. */
    settingsLogin: (visit: SettingsVisit) =>
      createSettingsLogin({ identity, login, storage, profile, auth }, visit),

    /** A wallet out of reach gets no goodbye: it ends the session by itself some day. */
    async close(): Promise<void> {
      stopFollowing()
      await welcomeLogin.dispose()
      await settledWithin(GOODBYE_MS, auth.dispose())
    },
  }
}
