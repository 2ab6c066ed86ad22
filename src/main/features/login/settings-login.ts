import { createSerialQueue } from '@quorl/app-core/lib'
import type { DesktopSession } from '../../../bridge/index.ts'
import type { LoginServices, TransferGuard } from '../../account/devices/index.ts'
import type { DesktopIdentity } from '../../account/identity/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { DesktopStorage } from '../../desktop/storage/index.ts'
import type { DesktopExternalAuth } from './external/external-auth.ts'
import { createExternalLoginFlow } from './external/external-login.ts'
import { createDesktopLoginRecovery } from './external/login-recovery.ts'
import type { RecoveryProfile } from './external/recovery-profile.ts'
import { createPairLogin } from './pair-login.ts'

export interface SettingsLoginPorts {
  readonly identity: DesktopIdentity
  readonly login: LoginServices
  readonly storage: Pick<DesktopStorage, 'secureStorage'>
  readonly profile: RecoveryProfile
  readonly auth: DesktopExternalAuth
}

/** One visit to the accounts in the settings. */
export interface SettingsVisit {
  readonly origin: DesktopSession
  /** The saved account that has to sign in again. Without it, any account may be added. */
  readonly expectedDid?: string
  readonly flow: {
    /** Asks before an account is left whose files are on their way, as long as the visit lasts. */
    settingsSwitch(origin: DesktopSession, visit: AbortSignal): TransferGuard
  }
}

export type SettingsLogin = ReturnType<typeof createSettingsLogin>

/** All ways to sign in while an account is signed in. One ends before another begins. */
export function createSettingsLogin(
  { identity, login, storage, profile, auth }: SettingsLoginPorts,
  { origin, expectedDid, flow }: SettingsVisit,
) {
  const { owner } = identity
  const visit = new AbortController()
  const guard = flow.settingsSwitch(origin, visit.signal)
  const settings = login.settingsAuthorization(identity, origin, expectedDid, guard)
  const pair = createPairLogin(login.pairing(identity, settings))
  const external = createExternalLoginFlow({
    auth,
    recovery: createDesktopLoginRecovery({ storage, login, profile, settings }),
    session: owner.session,
    now: login.services.clock.serverTimeNow,
    canStart: () => owner.ready && owner.session().generation === origin.generation,
    isCommitting: guard.isCommitting,
    finishEnrollment: settings.finishEnrollment,
    activate: ({ identity: saved, session }, signal) =>
      login.activateSettings(identity, { saved, session, signal }, settings),
  })
  const startInTurn = createSerialQueue()
  let isClosed = false

  const start = <T>(begin: () => Promise<T>): Promise<T> =>
    startInTurn(() => {
      if (isClosed) throw new DesktopSessionError('ERR_STALE_SESSION')
      settings.assertOrigin()
      return begin()
    })

  return {
    pairLogin: {
      ...pair,
      start: () =>
        start(async () => {
          if (external.isActivating()) await external.drain()
          external.reset()
          await external.drain()
          return pair.start()
        }),
    },

    externalLogin: {
      ...external,
      start: (input: Parameters<typeof external.start>[0]) =>
        start(async () => {
          await pair.leaveForExternal()
          await pair.drain()
          return external.start(input)
        }),
    },

    /** Withdraws what the user is being asked, but never cuts off a change of accounts. */
    async dispose(): Promise<void> {
      isClosed = true
      if (pair.isActivating()) await pair.drain()
      else if (external.isActivating()) await external.drain()
      else visit.abort()
      await Promise.all([pair.dispose(), external.dispose(), startInTurn(() => {})])
    },
  }
}
