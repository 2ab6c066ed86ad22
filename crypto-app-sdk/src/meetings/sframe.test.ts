/*
 * Checks the text form of meeting ids and the derivation of a sender's media key from the meeting
 * secret, against values computed elsewhere.
 */
import { describe, expect, it } from 'vitest'
import { bytesToHex } from '../primitives/index.ts'
import { failure } from '../testing/failure.ts'
import {
  decodeMeetingId,
  deriveSframeBaseKey,
  deriveSframeSender,
  deriveSframeSenderKey,
  encodeMeetingId,
  sframeKeyIndex,
} from './index.ts'

const mms = new Uint8Array(32).fill(0x24)
const meetingId = new Uint8Array(16).fill(0x0e)
const did = 'did:vq:abababababababababababababababab'

it('writes a meeting id as text', () => {
  // The bytes 240 to 255 give text with both "-" and "_", the two characters in which base64url
  // differs from plain base64.
  const id = Uint8Array.from({ length: 16 }, (_, i) => 240 + i)
  expect(encodeMeetingId(id)).toBe('8PHy8_T19vf4-fr7_P3-_w')
  expect(decodeMeetingId('8PHy8_T19vf4-fr7_P3-_w')).toEqual(id)
})

describe('the media key of a sender', () => {
  // Derived with Python's cryptography package.
  it('comes from the secret of the meeting', () => {
    const base = '872ecfcc13a3bc2ed065ab33304f957e89ff5b601a6d9ec1880384527a2fb512'
    const key = '8571aeb4b81f816b39f2a39c452786147d1c1e11e262032b8ad0befdddc6ad92'

    expect(bytesToHex(deriveSframeBaseKey(mms, meetingId))).toBe(base)
    // Generation 257 wraps to key index 1.
    const sender = deriveSframeSender(mms, meetingId, did, 257)
    expect([bytesToHex(sender.key), sender.keyIndex]).toEqual([key, 1])
  })

  // Wrong lengths, empty values and bad generations are refused rather than turned into a key. The
  // secret also serves as a base key here, since both are 32 bytes long.
  it.each([
    ['a short secret', () => deriveSframeBaseKey(mms.subarray(1), meetingId)],
    ['no meeting', () => deriveSframeBaseKey(mms, new Uint8Array())],
    ['a long base key', () => deriveSframeSenderKey(new Uint8Array(33), did)],
    ['no sender', () => deriveSframeSenderKey(mms, '')],
    ['half a generation', () => sframeKeyIndex(0.5)],
    ['a generation below 0', () => deriveSframeSender(mms, meetingId, did, -1)],
  ])('does not come from %s', (_, derive) => {
    expect(derive).toThrow(failure('INVALID_INPUT'))
  })
})
