/*
 * Checks the kind and the permanence of each refusal, given as an error, a text or nothing; a
 * message with two codes takes the one listed first.
 */
import { expect, it } from 'vitest'
import { classifyLightPushFailure, isPermanentLightPushFailure } from './light-push-failure.ts'

it.each([
  [new Error('push: ERR_CONN_RATE_LIMITED ERR_RATE_LIMITED'), 'conn-rate-limited', false],
  ['ERR_RATE_LIMITED', 'rate-limited', false],
  [new Error('ERR_CALL_NOT_ALLOWED'), 'call-not-allowed', true],
  [undefined, 'unknown', false],
])('knows the refusal in %s', (failure, kind, permanent) => {
  const found = classifyLightPushFailure(failure)
  expect([found, isPermanentLightPushFailure(found)]).toEqual([kind, permanent])
})
