import type { RatchetHeader } from '@quorl/crypto-app-sdk'
import { bytesToHex } from '../../../../lib/index.ts'
import type { Bundle, Hello, Wrap } from '../../../../lib/proto/index.ts'
import { readWrapHeader, WRAP_HEADER_LENGTH } from './wrap.ts'

type Wraps = Pick<Bundle, 'wraps'>

/** In hex; empty where the wrap does not say for whom it is. */
const tagOf = ({ tag }: Wrap): string => (tag ? bytesToHex(tag) : '')

/** The place of the wrap for this device, or -1. */
export function wrapIndexForDevice({ wraps }: Wraps, myDeviceIdHex: string): number {
  const mine = myDeviceIdHex.toLowerCase()
  return mine ? wraps.findIndex((wrap) => tagOf(wrap) === mine) : -1
}

export const hasWrapForDevice = (bundle: Wraps, myDeviceIdHex: string): boolean =>
  wrapIndexForDevice(bundle, myDeviceIdHex) >= 0

/** It says for whom it is, and this device is not among them. */
export const messageNotForDevice = (bundle: Wraps, myDeviceIdHex: string): boolean =>
  bundle.wraps.some(tagOf) && !hasWrapForDevice(bundle, myDeviceIdHex)

export const findWrapHello = (bundle: Wraps, myDeviceIdHex: string): Hello | undefined =>
  bundle.wraps[wrapIndexForDevice(bundle, myDeviceIdHex)]?.hello

/** This device's wraps, then those that may be anybody's; all of them where there is neither. */
export function orderWrapsForDevice(
  wraps: readonly Wrap[],
  myDeviceIdHex: string,
): readonly Wrap[] {
  const mine = myDeviceIdHex.toLowerCase()
  if (!mine) return wraps
  const tagged = wraps.map((wrap) => ({ wrap, tag: tagOf(wrap) }))
  const ordered = [mine, ''].flatMap((wanted) => tagged.filter(({ tag }) => tag === wanted))
  return ordered.length > 0 ? ordered.map(({ wrap }) => wrap) : wraps
}

/** Where the message stands in its ratchet chain. */
export function drHeaderForDevice(bundle: Wraps, myDeviceIdHex: string): RatchetHeader | null {
  const { wraps } = bundle
  const wrap = wraps.some(tagOf) ? wraps[wrapIndexForDevice(bundle, myDeviceIdHex)] : wraps[0]
  return wrap && wrap.wrap.length >= WRAP_HEADER_LENGTH ? readWrapHeader(wrap) : null
}

/** This device sent it, or, without a device id, some device of the account. */
export const isOwnEcho = (
  { sender, deviceId }: { readonly sender: Uint8Array; readonly deviceId: Uint8Array },
  self16: Uint8Array,
  selfDeviceId: Uint8Array,
): boolean =>
  bytesToHex(sender) === bytesToHex(self16) &&
  (selfDeviceId.length === 0 || bytesToHex(deviceId) === bytesToHex(selfDeviceId))
