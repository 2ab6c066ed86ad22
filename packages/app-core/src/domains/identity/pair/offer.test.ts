/*
 * Tests the code that a new device shows: the order of its fields, how long and in what form it is
 * accepted, and its request for the data key. One offer, made at a fixed time, serves nearly all
 * the cases, which alter its text or the moment of reading.
 */
import { describe, expect, it } from 'vitest'
import { createPairSessionManager, type RequestingOffer, requestsRecoveryKey } from './index.ts'

const NOW = 1_700_000_000_000
const sessions = createPairSessionManager(() => 'desk')
const { offer, qr } = sessions.createPairSession(NOW)
/**
 * A field set to undefined disappears from the JSON, which is how the case without an expiry is
 * made.
 */
const changed = (change: object) => JSON.stringify({ ...JSON.parse(qr), ...change })

describe('the code of a new device', () => {
  it('says what is signed first, and its name last', () => {
    expect(Object.keys(JSON.parse(qr)).join()).toBe(
      'v,channelId,deviceId,signerPub,deviceIkPub,pairEphPub,expiry,sigD2,recoveryKeyRequest,label',
    )
    expect([offer.expiry, offer.deviceId]).toEqual([
      NOW + 120_000,
      sessions.getPendingPair()?.dev.deviceId,
    ])
  })

  // The expiry is 120,000 ms after creation and that very moment still counts. A new label passes
  // because it is added after signing, while a new device id breaks the signature.
  it.each([
    ['as it is', qr, 0, true],
    ['in its last moment', qr, 120_000, true],
    ['afterwards', qr, 120_001, false],
    ['under another name', changed({ label: 'other' }), 0, true],
    ['for another device', changed({ deviceId: '00'.repeat(16) }), 0, false],
    ['of another version', changed({ v: 1 }), 0, false],
    ['without an expiry', changed({ expiry: undefined }), 0, false],
    ['that is no JSON', qr.slice(1), 0, false],
    ['that is null', 'null', 0, false],
  ])('is read %s', (_, text, after, expected) => {
    expect(sessions.parseAndVerifyOffer(text, NOW + after) !== null).toBe(expected)
  })

  it('takes over a device id that is written in full', () => {
    const id = 'ab'.repeat(16)
    expect(sessions.createPairSession(NOW, id).offer.deviceId).toBe(id)
    // In capitals the id does not match the pattern of 32 lower-case hex digits, so a generated
    // one is used. Comparing in capitals shows that it was not merely converted.
    const given = id.toUpperCase()
    expect(sessions.createPairSession(NOW, given).offer.deviceId.toUpperCase()).not.toBe(given)
  })
})

it("asks for the account's data key, or does not", () => {
  const { recoveryKeyRequest = '', ...plain } = offer
  const ask = (request: unknown) =>
    requestsRecoveryKey({ ...plain, recoveryKeyRequest: request } as RequestingOffer)
  expect([requestsRecoveryKey(plain), ask(recoveryKeyRequest)]).toEqual([false, true])
  // One digit short, a signature of something else, and a field that is present but undefined:
  // each counts as a request and fails, whereas an absent field simply means no.
  for (const request of [recoveryKeyRequest.slice(1), offer.sigD2, undefined]) {
    expect(() => ask(request)).toThrow('配对恢复请求验证失败')
  }
})
