/*
 * Works out which devices a message is sealed for, and fetches the key bundles for those that have
 * no session yet. The sender calls `findTargets` first and hands its list to `readPrekeys`; a
 * receipt without `forceInit` skips the second step. Both run before the session lock is taken, so
 * a session can change after they looked, and sealing reads each one again.
 */
import type { PreKeyBundle } from '@quorl/crypto-app-sdk'
import type { AccountGateway, PrekeyGateway } from '../../../../gateways/index.ts'
import { AppCoreError, b64ToHex, didKey } from '../../../../lib/index.ts'
import { SessionStoreUnavailable } from '../session/index.ts'
import { CALL_GROUP_MSG_TYPE, CALL_MSG_TYPE } from '../wire/index.ts'
import type { Outgoing } from './outgoing.ts'

/** A device that should be able to read the message. */
export interface SendTarget {
  /**
   * The gateways are asked by `ownerDid`, while sessions and prekeys are keyed by `ownerHex`, its
   * `didKey`, so both must name the same account.
   */
  readonly ownerDid: string
  readonly ownerHex: string
  readonly deviceHex: string
}

/** The prekeys of an account's devices, by the account and then by the device, in hex. */
export type Prekeys = ReadonlyMap<string, ReadonlyMap<string, PreKeyBundle>>

export interface TargetPorts
  extends Pick<AccountGateway, 'storeListDevices'>,
    Pick<PrekeyGateway, 'getPrekeyBundle'> {}

const { INVITE_AUDIO, INVITE_VIDEO } = CALL_MSG_TYPE
const { GROUP_INVITE_AUDIO, GROUP_INVITE_VIDEO } = CALL_GROUP_MSG_TYPE
const GROUP_INVITES: readonly number[] = [GROUP_INVITE_AUDIO, GROUP_INVITE_VIDEO]
const INVITES: readonly number[] = [INVITE_AUDIO, INVITE_VIDEO, ...GROUP_INVITES]

/** The devices are read when somebody starts to dial: an invitation need not ask for them again. */
const INVITE_ROSTER_MAX_STALE_MS = 10_000

/** The peer's devices first. Empty where nobody misses the message. */
export async function findTargets(
  { storeListDevices }: TargetPorts,
  { self, sessions, peerDid, isToSelf, isReceipt, options, trace }: Outgoing,
): Promise<SendTarget[]> {
  const { messageType = 0, captureEnvelope, onlyDeviceHex } = options
  const peer = { ownerDid: peerDid, ownerHex: didKey(peerDid) }
  const selfHex = didKey(self.did)
  const freshness = INVITES.includes(messageType) ? { maxStaleMs: INVITE_ROSTER_MAX_STALE_MS } : {}

  async function devicesOf(side: string, ownerDid: string): Promise<SendTarget[]> {
    trace(`${side}_devices_start`)
    const devices = await storeListDevices(ownerDid, freshness)
    trace(`${side}_devices_done`, { count: devices.length })
    const ownerHex = didKey(ownerDid)
    // The ids become hex before the last filter, because `self.deviceId` is compared in that form.
    // Only the own account's list loses this device.
    return devices
      .filter(({ revoked }) => !revoked)
      .map(({ deviceId }) => ({ ownerDid, ownerHex, deviceHex: b64ToHex(deviceId) }))
      .filter(({ deviceHex }) => ownerHex !== selfHex || deviceHex !== self.deviceId)
  }

  // A captured envelope for one device that has a session needs no device lists, and the own
  // devices get no copy. In any other state the full lists are read.
  if (captureEnvelope && onlyDeviceHex && !isReceipt && !isToSelf) {
    const { state } = await sessions.readSession(peer.ownerHex, onlyDeviceHex)
    if (state === 'have') return [{ ...peer, deviceHex: onlyDeviceHex }]
  }
  // The own other devices get a copy, except of receipts and group invitations. A message to
  // oneself already finds them as the peer's devices.
  const isShared = !isReceipt && !isToSelf && !GROUP_INVITES.includes(messageType)
  const [peers, own] = await Promise.all([
    devicesOf('peer', peerDid),
    isShared ? devicesOf('self', self.did) : [],
  ])
  // Own devices alone are not enough: with no peer device and two own ones, a text fails here,
  // while a receipt answers an empty list and the send ends with -1.
  if (peers.length > 0) return [...peers, ...own]
  if (isReceipt || isToSelf) return []
  throw new AppCoreError('ERR_NO_DEVICES', '对端无可用设备(未注册/全吊销)')
}

/** Asks only for accounts with a device that has no session yet: each answer uses up prekeys. */
export async function readPrekeys(
  { getPrekeyBundle }: TargetPorts,
  { self, sessions, trace }: Outgoing,
  targets: readonly SendTarget[],
): Promise<Prekeys> {
  trace('session_prefetch_start')
  const states = await Promise.all(
    targets.map(({ ownerHex, deviceHex }) => sessions.readSession(ownerHex, deviceHex)),
  )
  // An unreadable session is not a missing one: counted as a stranger, the device would be given a
  // new session beside the one it may have.
  if (states.some(({ state }) => state === 'unavailable')) {
    throw new SessionStoreUnavailable('send prefetch')
  }
  const strangers = targets.filter((_, index) => states[index].state === 'none')
  // One entry for each account, however many of its devices are strangers: three of the peer and
  // one own make two requests.
  const owners = new Map(strangers.map(({ ownerHex, ownerDid }) => [ownerHex, ownerDid]))
  trace('session_lookup_done', { accounts: owners.size })
  const prekeys = await Promise.all(
    Array.from(owners, async ([ownerHex, ownerDid]) => {
      const side = ownerHex === didKey(self.did) ? 'self' : 'peer'
      trace(`${side}_prekeys_start`)
      const { devices } = await getPrekeyBundle(ownerDid)
      trace(`${side}_prekeys_done`)
      // Sealing looks a bundle up by `deviceHex`. A device without one is left out there, or fails
      // the send if it is a system message to oneself.
      return [ownerHex, new Map(devices.map((device) => [device.deviceId, device]))] as const
    }),
  )
  trace('session_prefetch_done')
  return new Map(prekeys)
}
