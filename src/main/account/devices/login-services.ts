/*
 * Builds the parts that signing in needs and ties them into one object for the whole program.
 * Preferences and secure storage come in at the bottom; the service client, the relays, the device
 * and the message engine are built on them, then the account lifecycle, and last the activation
 * and the login source. Some of these need each other, so the order of the statements matters.
 * Logins by pairing, provider, wallet or settings all end in the same `activateSession`.
 */
import { type IdentityContext, identityContext } from '@quorl/app-core/domains/identity/accounts'
import { createRemarkKey } from '@quorl/app-core/domains/identity/device'
import {
  createMessageDeps,
  createMessageEngine,
} from '@quorl/app-core/domains/message/chat/runtime'
import {
  createAccountGateway,
  createServiceClient,
  createSettingsGateway,
} from '@quorl/app-core/gateways'
import { hasCode, joined } from '@quorl/app-core/lib'
import { createKv, SECURE_STORAGE_UNAVAILABLE } from '@quorl/app-core/storage'
import { desktopCoreLog as log } from '../../desktop/log/index.ts'
import type { DesktopServices } from '../../desktop/services/index.ts'
import type { DesktopStorage } from '../../desktop/storage/index.ts'
import type { DesktopIdentity } from '../identity/index.ts'
import { createDesktopAccountLifecycle } from './accounts.ts'
import { type ActivationPorts, createActivation, type VerifiedLogin } from './activation.ts'
import type { AccountCleanupPorts } from './cleanup.ts'
import { replaceDamagedDatabase } from './damaged-database.ts'
import { createDeviceStorage } from './device-storage.ts'
import { createInstallation, createInstalledDevice } from './installation.ts'
import { type AttachConversations, createLoginSource } from './login-source.ts'
import { createRelayNetwork, type NetworkPorts } from './network.ts'
import { createPairing, type PairLoginDeps } from './pairing.ts'
import { createRevocation } from './revocation.ts'
import { recoverDevice } from './saved-devices.ts'
import {
  createSettingsAuthorizations,
  type SettingsAuthorization,
} from './settings-authorization.ts'

/**
 * The picked members are handed on as they are, to the account lifecycle and the activation, so
 * their types stay tied to the places that use them.
 */
export interface LoginServicesOptions
  extends Pick<AccountCleanupPorts, 'createSqlDriver' | 'removeFiles'>,
    Pick<ActivationPorts, 'isLockedOut'> {
  readonly storage: Pick<DesktopStorage, 'preferences' | 'secureStorage'>
  readonly config: DesktopServices
  readonly network: NetworkPorts
  readonly attachConversations: AttachConversations
  /** A restored account leaves the network alone until this has settled. */
  readonly firstScreen?: Promise<void>
  /** Of a program that shares its process with another one, as tests do. */
  readonly context?: IdentityContext
}

export type LoginServices = ReturnType<typeof createLoginServices>

/** What it takes to sign in, made once, and what all accounts share from then on. */
export function createLoginServices(options: LoginServicesOptions) {
  const { storage, config, network, attachConversations } = options
  // The default is one context for the whole process. Two programs in one process would share who
  // is signed in unless each brings its own.
  const { context = identityContext } = options
  const { preferences, secureStorage } = storage
  const kv = createKv(preferences)
  // The client needs the relays, the engine and the device, which in turn are made with the client
  // or its parts. The arrow functions break that circle by looking the constants up when called. A
  // call before the constants below are set would throw a ReferenceError, so nothing may use these
  // three functions while this function is still running.
  const services = createServiceClient({
    ...network,
    kv,
    restUrls: () => relays.restUrls(),
    bumpSync: (outcome) => engine.timing.bumpSync(outcome),
    loadDeviceSession: () => device.loadDeviceSession(),
  })
  const { clock, store } = services
  const relays = createRelayNetwork(config, storage, services, network.createWaku)
  const accountGateway = createAccountGateway(store)
  const remarkKey = createRemarkKey(secureStorage)
  const installation = createInstallation(kv)
  const deviceStorage = createDeviceStorage(kv, secureStorage)
  const device = createInstalledDevice({
    ...joined(installation, accountGateway, clock),
    storage: deviceStorage,
    log,
  })

  const deps = createMessageDeps()
  // The engine is made from `deps` in the next statement, so the storage and the device are put in
  // first.
  deps.configureMessageDeps({ kv, secure: secureStorage, deviceSession: device })
  const engine = createMessageEngine({ deps, services, accounts: accountGateway })

  const accounts = createDesktopAccountLifecycle({
    ...joined(accountGateway, createSettingsGateway(store), remarkKey, clock),
    context,
    kv,
    device,
    secureStorage,
    createSqlDriver: options.createSqlDriver,
    removeFiles: options.removeFiles,
    environment: { config, log },
  })
  // `activateSession` is held back from `changes`, which is spread into the result. Callers reach
  // it only by `activate`, `activateSettings` and `pairing`, which decide whether settings come
  // along.
  const { activateSession, ...changes } = createActivation({
    accounts,
    device,
    storage: deviceStorage,
    replaceDamagedDatabase: (did) => replaceDamagedDatabase(did, { ...options, kv, secureStorage }),
    isLockedOut: options.isLockedOut,
  })
  const source = createLoginSource({
    accounts,
    device,
    storage: deviceStorage,
    config,
    log,
    attachConversations,
    firstScreen: options.firstScreen,
    serverTimeNow: clock.serverTimeNow,
    accountTransport: relays.accountTransport,
  })

  // Tries a read and ignores what it returns. Only the error code for unavailable secure storage
  // counts as a no; after any other error the answer is still yes, so that a passing fault does
  // not pose as a machine without a keychain.
  async function canKeepSecrets(): Promise<boolean> {
    try {
      await secureStorage.get('')
      return true
    } catch (error) {
      return !hasCode(error, SECURE_STORAGE_UNAVAILABLE)
    }
  }

  // The result mixes shared parts, such as `kv` and `engine`, with actions that take the identity
  // as an argument. The identity is not kept here, because it is itself built on `source`.
  return {
    source,
    config,
    kv,
    preferences,
    services,
    engine,
    device,
    accounts,
    directory: relays.directory,
    loadRemarkPdk: remarkKey.loadRemarkPdk,
    prewarmRelays: relays.prewarmRelays,
    installation,
    recoverDevice: (did: string) => recoverDevice(device, did),
    ...changes,
    /** Disconnects; the accounts have to be closed by then. */
    close: relays.close,

    /** These two follow a login with a provider or a wallet: on the welcome page, in the settings. */
    async activate(
      identity: DesktopIdentity,
      login: Omit<VerifiedLogin, 'settings'>,
    ): Promise<void> {
      // Awaited without a return, so the caller learns of success or failure but gets no result.
      await activateSession(identity, login)
    },
    // The separate `settings` argument is spread last and so wins over settings that `login` may
    // already carry.
    activateSettings: (
      identity: DesktopIdentity,
      login: VerifiedLogin,
      settings: SettingsAuthorization,
    ) => activateSession(identity, { ...login, settings }),

    settingsAuthorization: createSettingsAuthorizations(accounts, device),
    handleRevocation: createRevocation({ accounts, device, kv }),

    // Each call makes a new pairing for the given identity. Without `settings` it is an ordinary
    // login; with them the authorization goes along to the pairing.
    pairing: (identity: DesktopIdentity, settings?: SettingsAuthorization): PairLoginDeps =>
      createPairing(
        {
          ...joined(installation, accountGateway, remarkKey, clock, relays),
          canKeepSecrets,
          accounts,
          device,
          activateSession,
        },
        identity,
        settings,
      ),
  }
}
