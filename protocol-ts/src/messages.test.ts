/*
 * Checks the messages against fixed bytes and fixed JSON, in both directions, so that a change to
 * the encoding shows even if writing and reading still agree with each other. Further tables feed
 * in foreign, damaged and loosely written input. The last test makes sure that a created message
 * does not share lists or nested messages with its source.
 */
import { describe, expect, it } from 'vitest'
import { AccountSyncNotice, CallResult, CallTerminal, InviteWindow } from './index.ts'
import { Reader } from './wire.ts'

const b = (...values: number[]) => new Uint8Array(values)
/**
 * White space is dropped, so the constants can be grouped by field.
 */
const fromHex = (text: string) => b(...Buffer.from(text.replaceAll(/\s/g, ''), 'hex'))

/**
 * The values sit at the edges: a negative int64, the largest uint64, an integer just above what a
 * `number` holds exactly, a text with a leading U+FEFF, and a media type without a name.
 */
const terminal: CallTerminal = {
  meetingId: 'AAECAwQFBgcICQoLDA0ODw',
  instanceId: b(1, 255),
  stateVersion: 7n,
  result: CallResult.CALL_RESULT_MISSED,
  answeredBy: { did: 'é', deviceId: b(2) },
  answeredAtMs: 300n,
  endedAtMs: -1n,
  durationMs: 2n ** 64n - 1n,
  source: 2,
  connectedAtMs: 2n ** 53n + 1n,
  callerDid: '\ufeffd',
  mediaType: 9,
}
/**
 * A tag is the field number times 8 plus the wire type: `30` is field 6 as a varint. Its value
 * `ac02` is 44 + 2 * 128 = 300. The -1 in field 7 takes ten bytes, as does the largest uint64 in
 * field 8.
 */
const TERMINAL = `0a16 4141454341775146426763494351 6f4c444130 4f4477 120201ff 1807 2005
  2a07 0a02c3a9 120102
  30ac02 38ffffffffffffffffff01 40ffffffffffffffffff01 4802 508180808080808010
  5a04efbbbf64 6009`

const invitation: InviteWindow = {
  inviteId: b(1),
  inviter: { did: '', deviceId: b() },
  inviteeDids: ['a', 'b'],
  startedAtMs: 1n,
  deadlineMs: 2n,
  acceptUntilMs: 3n,
}
/**
 * `1200` is the inviter: present but with empty fields, so its length is 0 and it is still read
 * back as an object.
 */
const INVITATION = '0a0101 1200 1a0161 1a0162 2001 2802 3003'

describe('the binary form', () => {
  it('holds every field', () => {
    expect(CallTerminal.encode(terminal).finish()).toEqual(fromHex(TERMINAL))
    expect(CallTerminal.decode(fromHex(TERMINAL))).toEqual(terminal)
    expect(InviteWindow.encode(invitation).finish()).toEqual(fromHex(INVITATION))
    expect(InviteWindow.decode(fromHex(INVITATION))).toEqual(invitation)
    // Initial values count as empty, so a fresh message has no bytes at all.
    expect(CallTerminal.encode(CallTerminal.create()).finish()).toEqual(b())
  })

  // `0a` opens a block with its length, while `08` stands before each single value; the field
  // accepts both.
  it.each([
    ['a block', '0a020305', [3, 5]],
    ['single ones', '08030805', [3, 5]],
    ['an empty block', '0a00', []],
  ])('reads the scopes of a notice from %s', (_, bytes, scopes) => {
    expect(AccountSyncNotice.decode(fromHex(bytes))).toEqual({ scopes })
  })

  it.each([
    [[3], '0a0103'],
    [[], '0a00'],
  ])('writes the scopes %j as one block', (scopes, bytes) => {
    expect(AccountSyncNotice.encode({ scopes }).finish()).toEqual(fromHex(bytes))
  })

  it('is read from inside another one', () => {
    // With a length of 2 the message takes only `2001` from the shared reader, which must then
    // stand at `28`.
    const outer = new Reader(fromHex('2001 2802'))
    expect(InviteWindow.decode(outer, 2)).toEqual(InviteWindow.create({ startedAtMs: 1n }))
    expect(outer.tag()).toBe(0x28)
  })

  it('refuses a number that does not fit', () => {
    // 2^63 is one more than the largest int64.
    const late = InviteWindow.create({ startedAtMs: 2n ** 63n })
    expect(() => InviteWindow.encode(late)).toThrow(
      'value provided for field message.startedAtMs of type int64 too large',
    )
    const negative = CallTerminal.create({ stateVersion: -1n })
    expect(() => CallTerminal.encode(negative)).toThrow(
      'value provided for field message.stateVersion of type uint64 too large',
    )
  })
})

describe('other input', () => {
  // Each input also holds `2001`, which sets `startedAtMs` to 1. Several hide `2802`, a valid
  // `deadlineMs` of 2, inside or behind the foreign part; if that were read as a field, the
  // comparison would fail.
  it.each([
    ['a number of a later version', '3805 2001'],
    ['8 bytes', '39ffffffffffffffff 2001'],
    ['a text', '3a022802 2001'],
    ['4 bytes', '3dffffffff 2001'],
    ['a group with another in it', '3b 2802 43 0a01ff 44 3c 2001'],
    ['a known number with another type', '2202ffff 2001'],
    ['what follows a tag of zero', '2001 00 2802'],
    ['what follows the end of a group', '2001 3c 2802'],
  ])('passes over %s', (_, bytes) => {
    expect(InviteWindow.decode(fromHex(bytes))).toEqual(InviteWindow.create({ startedAtMs: 1n }))
  })

  // The last byte of `20ac` announces another that never comes. The oversized length is 2^64 - 1
  // and fails against the size of the input before anything is read. In `1202 0a01` the outer
  // length is right, but the inner text lacks its one byte.
  it.each([
    ['a number cut off', '20ac'],
    ['a number that is missing', '20'],
    ['a text cut off', '1a0261'],
    ['a length that no memory holds', '0affffffffffffffffff01'],
    ['a number of eleven bytes', '20ffffffffffffffffffff01'],
    ['a nested message that is damaged', '1202 0a01'],
    ['a group without end', '3b 2802'],
    ['a wire type that nobody uses', '3e'],
  ])('is refused: %s', (_, bytes) => {
    expect(() => InviteWindow.decode(fromHex(bytes))).toThrow()
  })
})

describe('the JSON form', () => {
  const json = {
    meetingId: 'AAECAwQFBgcICQoLDA0ODw',
    instanceId: 'Af8=',
    stateVersion: '7',
    result: 'CALL_RESULT_MISSED',
    answeredBy: { did: 'é', deviceId: 'Ag==' },
    answeredAtMs: '300',
    endedAtMs: '-1',
    durationMs: '18446744073709551615',
    source: 'TERMINAL_SOURCE_LOCAL',
    connectedAtMs: '9007199254740993',
    callerDid: '\ufeffd',
    mediaType: 'UNRECOGNIZED',
  }

  it('holds every field that is not empty', () => {
    expect(CallTerminal.toJSON(terminal)).toEqual(json)
    // The media type 9 has no name, so JSON cannot carry it and it returns as -1, unlike in the
    // binary form.
    expect(CallTerminal.fromJSON(json)).toEqual({ ...terminal, mediaType: -1 })
    expect(CallTerminal.toJSON(CallTerminal.create())).toEqual({})
  })

  // A `null` under the camel case name lets the snake case one count. Input that is no object has
  // none of the names and gives an empty message.
  it.each([
    [
      { state_version: 7, result: 5 },
      { stateVersion: 7n, result: 5 },
    ],
    [{ stateVersion: null, state_version: '7' }, { stateVersion: 7n }],
    [{ result: 9 }, { result: -1 }],
    [{ result: 'constructor' }, { result: -1 }],
    [{ instanceId: '-_8' }, { instanceId: b(251, 255) }],
    ['no object', {}],
    [null, {}],
  ])('is read from %j', (value, found) => {
    expect(CallTerminal.fromJSON(value)).toEqual(CallTerminal.create(found))
  })

  it('is refused where a 64-bit number is none', () => {
    expect(() => CallTerminal.fromJSON({ stateVersion: 1.5 })).toThrow()
    expect(() => CallTerminal.fromJSON({ stateVersion: 'soon' })).toThrow()
    // A list field is more lenient: anything but an array counts as no entries.
    expect(InviteWindow.fromJSON({ inviteeDids: 'a' }).inviteeDids).toEqual([])
  })
})

it('copies what it is made from', () => {
  const base = { inviteeDids: ['a'], inviter: { did: 'a', deviceId: b() } }
  const message = InviteWindow.create(base)
  // Changing the source afterwards shows whether the list and the nested identity were really
  // copied.
  base.inviteeDids.push('b')
  base.inviter.did = 'b'
  expect([message.inviteeDids, message.inviter?.did]).toEqual([['a'], 'a'])
})
