/*
 * Checks conversation and group addresses against digests computed independently.
 */
import { expect, it } from 'vitest'
import { groupAddr, sessionAddr } from './addresses.ts'
import { bytesToHex, hexToBytes } from './bytes.ts'

/**
 * The two first differ in the fifteenth byte, ee against ef, which puts a before b although its
 * last byte is larger.
 */
const a = hexToBytes('00112233445566778899aabbccddeeff')
const b = hexToBytes('00112233445566778899aabbccddef00')

// The digests come from Python's hashlib.
it('names a conversation alike for both sides, and a group by its id', () => {
  const both = '7d6ccf1c99d13ea952519faf16883dec7a95ee395b74e986e2ce8177ed7a37d6'
  expect([sessionAddr(a, b), sessionAddr(b, a)].map(bytesToHex)).toEqual([both, both])
  expect([sessionAddr(a, a), groupAddr(a)].map(bytesToHex)).toEqual([
    '4773d12e2371bb935b9a0f5439b4a1c3ad3f2414b86980f8418d1cfabdfadfef',
    '4af7c841185952599656dcac8536f6470756e135614582feb29f6d2a9d0d7164',
  ])
})
