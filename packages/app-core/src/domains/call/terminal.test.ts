/*
 * Tries both rules for the record that ends a call: whether it makes sense by itself, and which of
 * two observations prevails. Each case is a valid missed call with a few fields changed, so a row
 * shows just what matters to its outcome.
 */
import { CallMediaType, CallResult, type CallTerminal, TerminalSource } from '@quorl/protocol-ts'
import { expect, it } from 'vitest'
import { ALICE } from '../message/testing/account.ts'
import { mergeTerminal, type TerminalObservation, validTerminal } from './terminal.ts'
import { missed } from './testing/events.ts'

/**
 * The base record ends at 61,000, so a talk connected at 1,000 must last 60,000; 60,001 is
 * refused.
 */
const answered = { result: CallResult.CALL_RESULT_ANSWERED, connectedAtMs: 1000n }
const instance = (byte: number) => new Uint8Array(16).fill(byte)
/**
 * Has no stateVersion on purpose: a record from this source is valid only with one, and the cases
 * add it where needed.
 */
const served = { source: TerminalSource.TERMINAL_SOURCE_SIDECAR, instanceId: instance(1) }

it.each<[boolean, string, Partial<CallTerminal>]>([
  [true, 'a missed call', {}],
  [false, 'a missed call that was connected', { connectedAtMs: 1n }],
  [true, 'a talk', { ...answered, durationMs: 60_000n }],
  [false, 'a talk of another length', { ...answered, durationMs: 60_001n }],
  [false, 'an answer after the end', { answeredAtMs: 61_001n }],
  [false, 'no end', { endedAtMs: 0n }],
  [false, 'an end that no number holds', { endedAtMs: 2n ** 53n }],
  [false, 'a result of a later version', { result: CallResult.UNRECOGNIZED }],
  [false, 'a meeting id with another letter', { meetingId: `${'M'.repeat(21)}=` }],
  [true, "a server's word", { ...served, stateVersion: 1n }],
  [false, "a server's word without a version", served],
  [false, 'a version of a device', { stateVersion: 1n }],
  [false, 'no source', { source: 0 }],
])('takes (%s) %s', (isValid, _, more) => {
  expect(validTerminal(missed(more))).toBe(isValid)
})

/**
 * The origin says who reported the record and is separate from the source inside it. Merging does
 * not check validity, so some of these records would not pass validTerminal.
 */
const seen = (
  origin: TerminalObservation['origin'],
  more: Partial<CallTerminal> = {},
): TerminalObservation => ({ origin, terminal: missed(more) })

// A clash of identity is looked for first, then the origins are compared, then the versions, and
// last the encoded bytes. A peer's record therefore loses to the server's even when both name the
// same source, and two peers with equal versions but different ends are in conflict.
it.each<[string, TerminalObservation, TerminalObservation, string]>([
  ['the same again', seen('peer'), seen('peer'), 'keep'],
  ['another story', seen('peer'), seen('peer', { endedAtMs: 9n }), 'conflict'],
  ['a newer state', seen('peer', served), seen('peer', { ...served, stateVersion: 2n }), 'replace'],
  ['an older state', seen('peer', { stateVersion: 2n }), seen('peer'), 'keep'],
  ['the server after a peer', seen('peer'), seen('sidecar', served), 'replace'],
  ['a peer after the server', seen('sidecar', served), seen('peer', served), 'keep'],
  ['a peer who knows no instance', seen('peer', served), seen('peer'), 'conflict'],
  ['this device, which knows none either', seen('peer', served), seen('local'), 'keep'],
  [
    'another instance',
    seen('peer', served),
    seen('sidecar', { instanceId: instance(2) }),
    'conflict',
  ],
  ['another caller', seen('peer'), seen('sidecar', { callerDid: ALICE }), 'conflict'],
  ['no caller', seen('local'), seen('peer', { callerDid: '' }), 'replace'],
  [
    'another medium',
    seen('peer', { mediaType: CallMediaType.CALL_MEDIA_TYPE_AUDIO }),
    seen('sidecar', { mediaType: CallMediaType.CALL_MEDIA_TYPE_VIDEO }),
    'conflict',
  ],
])('merges %s', (_, current, incoming, decision) => {
  // A conflict leaves the current observation in place, just as keep does; only the decision tells
  // them apart.
  const value = decision === 'replace' ? incoming : current
  expect(mergeTerminal(current, incoming)).toEqual({ value, decision })
})
