import type {
  DeviceBundle,
  DeviceSession,
  DeviceSessionManager,
  InstallationPorts,
  RemarkKeyStore,
} from '@quorl/app-core/domains/identity/device'
import {
  createPairAuthorization,
  createPairSessionManager,
  type PairChannelMessage,
  type PairedDevice,
  PairReceiver,
  type PairTransport,
  type PendingPair,
  type RequestingOffer,
} from '@quorl/app-core/domains/identity/pair'
import type { AccountGateway } from '@quorl/app-core/gateways'
import { didKey } from '@quorl/app-core/lib'
import type { DesktopSession } from '../../../bridge/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { DesktopIdentity } from '../identity/index.ts'
import type { DesktopAccountLifecycle } from './accounts.ts'
import type { Activation } from './activation.ts'
import { recoverDevice } from './saved-devices.ts'
import type { SettingsAuthorization } from './settings-authorization.ts'

export interface PairingPorts
  extends InstallationPorts,
    Pick<AccountGateway, 'storeGetAccountIK'>,
    Pick<RemarkKeyStore, 'storeRemarkPdk'>,
    Pick<Activation, 'activateSession'> {
  readonly accounts: DesktopAccountLifecycle
  readonly device: DeviceSessionManager
  canKeepSecrets(): Promise<boolean>
  serverTimeNow(): number
  /** Connects as soon as there is a relay, and again after each interruption. */
  pairTransport(): PairTransport
}

export interface PairOfferSecrets {
  readonly offer: RequestingOffer
  /** The offer as the phone reads it. */
  readonly qr: string
  readonly secret: PendingPair
}

/** What an attempt to sign in does to the rest of the program. */
export interface PairLoginDeps {
  session(): DesktopSession
  /** By the clock that the offers are dated by. */
  now(): number
  /** Throws where nobody may sign in now. */
  assertStart(): void
  /** Whether the keys of an account could be kept here. */
  canKeepSecrets(): Promise<boolean>
  create(): PairOfferSecrets
  /** The function given back ends it. */
  listen(
    offer: RequestingOffer,
    receive: (message: PairChannelMessage) => void,
  ): Promise<() => Promise<void>>
  accept(
    offer: RequestingOffer,
    message: PairChannelMessage,
    secret: PendingPair,
    signal: AbortSignal,
  ): Promise<PairedDevice>
  activate(verified: PairedDevice, signal: AbortSignal): Promise<void>
  /** Overwrites the keys. */
  release(secret: PendingPair): void
  /** True once the signed-in account's file transfers were cancelled for this attempt's sake. */
  isCommitting?(signal: AbortSignal): boolean
  finishEnrollment?(signal: AbortSignal): void
}

function wipe({ signerKey, pairEph, dev }: PendingPair): void {
  for (const { secretKey } of [signerKey, pairEph, dev.ik, dev.spk, ...dev.opks]) secretKey.fill(0)
}

/** Signing in by a code: on the welcome page, or in the settings of another account. */
export function createPairing(
  ports: PairingPorts,
  identity: DesktopIdentity,
  settings?: SettingsAuthorization,
): PairLoginDeps {
  const { accounts, device, activateSession, serverTimeNow } = ports
  const { owner } = identity
  const offers = createPairSessionManager(ports.deviceLabel)

  async function publishDevice(session: DeviceSession, bundle: DeviceBundle): Promise<boolean> {
    if (await device.publishDevice(session, bundle)) return true
    throw new DesktopSessionError('ERR_PAIR_DEVICE_PUBLISH')
  }

  /** What a phone grants is taken only for an account that may sign in here. */
  const authorizationFor = (signal: AbortSignal) =>
    createPairAuthorization({
      ...ports,
      publishDevice,
      async storeGetAccountIK(did) {
        settings?.assertDid(did)
        return ports.storeGetAccountIK(did)
      },
      recoverSuspendedDevice: (did) =>
        settings ? settings.recoverDevice(did, signal) : recoverDevice(device, did),
    })

  return {
    session: owner.session,
    now: serverTimeNow,
    canKeepSecrets: ports.canKeepSecrets,
    isCommitting: settings?.transferGuard?.isCommitting,
    finishEnrollment: settings?.finishEnrollment,

    assertStart() {
      if (settings) return settings.assertOrigin()
      const isFree = owner.ready && owner.session().account === null
      if (isFree && accounts.removedDevice() === null) return
      throw new DesktopSessionError('ERR_PAIR_ALREADY_AUTHENTICATED')
    },

    create() {
      const created = offers.createPairSession(serverTimeNow())
      const secret = offers.getPendingPair()
      if (!secret) throw new DesktopSessionError('ERR_PAIR_CREATE')
      return { ...created, secret }
    },

    async listen({ channelId }, receive) {
      const receiver = new PairReceiver({
        sharedTransport: async () => ports.pairTransport(),
        temporaryTransport() {
          throw new DesktopSessionError('ERR_PAIR_TRANSPORT_OWNER')
        },
      })
      try {
        await receiver.open()
        receiver.listen(channelId, receive)
        return () => receiver.close()
      } catch (error) {
        await receiver.close()
        throw error
      }
    },

    accept: (offer, message, secret, signal) =>
      authorizationFor(signal).acceptPairGrant(offer, message, secret, () => {
        signal.throwIfAborted()
        settings?.assertOrigin()
      }),

    async activate({ did, session, identity: origin }, signal) {
      const known =
        settings && accounts.listAccounts().find((saved) => didKey(saved.did) === didKey(did))
      const saved = { ...(origin ?? known), did }
      await activateSession(identity, { saved, session, signal, settings })
    },

    release(secret) {
      wipe(secret)
      if (offers.getPendingPair() === secret) offers.setPendingPair(null)
    },
  }
}
