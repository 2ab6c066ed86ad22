/*
 * Checks that a sealed bundle survives the trip to its wire form and back, and that wraps are
 * picked by their device tag. A tag equal to the device's id marks its own wrap, and an empty tag
 * one that may be anybody's. The round trip uses one complete sealed message; the later tables
 * build bare wraps of zeros, since there only tag, length and order count.
 */
import { describe, expect, it } from 'vitest'
import { bytesToHex, hexToBytes } from '../../../../lib/index.ts'
import type { Wrap } from '../../../../lib/proto/index.ts'
import { sdkBundleToWire, wireBundleToSdk } from './bundle.ts'
import {
  drHeaderForDevice,
  findWrapHello,
  isOwnEcho,
  messageNotForDevice,
  orderWrapsForDevice,
} from './recipients.ts'
import { initFromHello } from './wrap.ts'

const [A, B, C] = ['aa', 'bb', 'cc'].map((byte) => byte.repeat(16))
const DID = `did:vq:${'12'.repeat(16)}`
const header = { dhPub: '0d'.repeat(32), pn: 1, n: 7 }
const init = { ikPub: '01'.repeat(32), ekPub: '02'.repeat(32), opkPub: null }

const sealed = {
  senderId: DID,
  body: hexToBytes('b0'),
  bodyNonce: hexToBytes('b1'),
  wraps: [{ header, ct: hexToBytes('c7'.repeat(48)) }],
  sigSigner: hexToBytes('b2'),
  grant: { signerPub: 'b3', did: DID, sigAcctIK: 'b4' },
}

it('packs a sealed bundle for the wire and back', () => {
  const wire = sdkBundleToWire(sealed, [{ deviceId: hexToBytes(A), init }])
  // A packed wrap is the 32-byte key, then pn 1 and n 7 as four big-endian bytes each, then the
  // ciphertext, so its header takes 40 bytes.
  expect(bytesToHex(wire.wraps[0].wrap)).toBe(
    `${'0d'.repeat(32)}00000001${'00000007'}${'c7'.repeat(48)}`,
  )
  expect(bytesToHex(wire.senderId)).toBe('12'.repeat(16))
  // Tags become lower-case hex, so an id in upper case matches only because it is lowered first.
  expect(drHeaderForDevice(wire, A.toUpperCase())).toEqual(header)
  expect(initFromHello(findWrapHello(wire, A) ?? {})).toEqual(init)
  expect(wireBundleToSdk(wire, A)).toEqual(sealed)
  expect(() => wireBundleToSdk({ ...wire, grant: undefined }, A)).toThrow('wire bundle 缺 grant')
})

const wrapFor = (tag: string, length = 40): Wrap => ({
  tag: hexToBytes(tag),
  wrap: new Uint8Array(length),
})

describe('the wraps for a device', () => {
  it.each([
    ['its own, then anybody’s', [A, '', B, A], A, [0, 3, 1]],
    ['anybody’s', [A, '', B, A], C, [1]],
    ['all, where none can be its own', [B, B], C, [0, 1]],
    ['all, where none says for whom it is', ['', ''], A, [0, 1]],
  ])('are %s', (_, tags, device, order) => {
    // For device A, the tags A, '', B, A give its own places 0 and 3 first, then the untagged 1;
    // place 2 is dropped.
    const wraps = tags.map((tag) => wrapFor(tag))
    expect(orderWrapsForDevice(wraps, device)).toEqual(order.map((place) => wraps[place]))
  })

  it.each([
    ['tagged for others', [wrapFor(B)], null, true],
    ['cut off', [wrapFor(A, 39)], null, false],
    ['tagged for nobody', [wrapFor('')], { dhPub: '00'.repeat(32), pn: 0, n: 0 }, false],
    ['missing', [], null, false],
  ])('may tell nothing: %s', (_, wraps, expected, isForOthers) => {
    // At 39 bytes a wrap is one short of its header, so nothing is read, yet its tag still makes
    // the message this device's.
    expect(drHeaderForDevice({ wraps }, A)).toEqual(expected)
    expect(messageNotForDevice({ wraps }, A)).toBe(isForOthers)
  })
})

it.each([
  ['this device', A, A, true],
  ['another device of the account', B, A, false],
  ['some device of the account', B, '', true],
])('knows what the own account sent: %s', (_, device, self, expected) => {
  const message = { sender: hexToBytes(A), deviceId: hexToBytes(device) }
  expect(isOwnEcho(message, hexToBytes(A), hexToBytes(self))).toBe(expected)
  expect(isOwnEcho(message, hexToBytes(B), hexToBytes(self))).toBe(false)
})
