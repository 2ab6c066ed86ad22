import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { expect } from 'vitest'
import { asRecord, hexToB64 } from '../../../../lib/index.ts'
import { type DeviceSession, signedPrekeysOf } from '../index.ts'

/** The devices that the account's store lists beside the phone, without the revoked ones. */
export function listedDevices(net: ServiceNetwork, { did, device: phone }: PhoneAccount) {
  const devices = [...(net.state.accounts.get(did)?.devices ?? [])]
  return devices.flatMap(([deviceId, device]) =>
    deviceId === phone.deviceId || device.revoked ? [] : [{ deviceId, ...device }],
  )
}

export const listedSigners = (net: ServiceNetwork, account: PhoneAccount): string[] =>
  listedDevices(net, account).map(({ signerPub }) => signerPub)

/** The store lists this device and no other, and offers no prekey whose secret the device lacks. */
export function expectStoreAgrees(
  net: ServiceNetwork,
  account: PhoneAccount,
  session: DeviceSession | null,
  when?: string,
): void {
  expect(listedSigners(net, account), when).toEqual([session?.signerPub])
  const [{ bundle, oneTimePrekeys }] = listedDevices(net, account)
  const offered = [asRecord(bundle.signedPrekey), ...oneTimePrekeys].map(({ pub }) => pub)
  const held = session ? [...signedPrekeysOf(session), ...session.opks] : []
  expect(
    held.map(({ pub }) => hexToB64(pub)),
    when,
  ).toEqual(expect.arrayContaining(offered))
}

/** As its owner would on another device. */
export function revokeAccount(net: ServiceNetwork, { did }: Pick<PhoneAccount, 'did'>): void {
  const account = net.state.accounts.get(did)
  if (!account) throw new Error('the store has no such account')
  account.revoked = true
}

/** As a store does when the account has too many. */
export function dropDevices(net: ServiceNetwork, account: PhoneAccount): void {
  const devices = net.state.accounts.get(account.did)?.devices
  for (const { deviceId } of listedDevices(net, account)) devices?.delete(deviceId)
}
