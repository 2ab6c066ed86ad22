import { expect, it } from 'vitest'
import { hexToBytes } from '../../../lib/index.ts'
import { quiet } from '../../message/chat/receive/testing/scenes.ts'
import {
  decodeKeyDistFrame,
  decodeKeyReqFrame,
  encodeKeyDistFrame,
  encodeKeyReqFrame,
} from './key-frames.ts'
import {
  frameAnnouncementKey,
  frameMeetingRecord,
  parseAnnouncementKey,
  parseGroupSystem,
  parseMeetingRecord,
} from './text-frames.ts'

const GROUP = '0f'.repeat(16)
const key = hexToBytes('ab'.repeat(32))

it.each([
  ['\0\0gsys:', ''],
  ['\0\0gsys:Bob came', 'Bob came'],
  ['\0gsys:x', null],
  ['x\0\0gsys:x', null],
])('knows a notice: %j', (text, notice) => expect(parseGroupSystem(text)).toBe(notice))

it.each([
  ['whole', `{"e":2,"k":"${'ab'.repeat(32)}"}`, { epoch: 2, key }],
  ['upper case', `{"e":2,"k":"${'AB'.repeat(32)}"}`, null],
  ['too short', `{"e":2,"k":"${'ab'.repeat(31)}"}`, null],
  ['an epoch in words', `{"e":"2","k":"${'ab'.repeat(32)}"}`, null],
  ['cut', `{"e":2,"k":"${'ab'.repeat(32)}`, null],
])('takes only a whole announcement key: %s', (_, payload, expected) => {
  quiet()
  const text = `\0\0gannk:${payload}`
  expect(parseAnnouncementKey(text)).toEqual(expected)
  if (expected) expect(frameAnnouncementKey(expected)).toBe(text)
})

it.each([
  [12.5, '"d":13', { durationSec: 13 }],
  [-3, '"d":0', { durationSec: 0 }],
])('writes the length of a meeting in whole seconds: %d', (durationSec, written, read) => {
  const record = { kind: 'started', hostDid: 'did:vq:a', durationSec, participants: 2 } as const
  const text = frameMeetingRecord(record)
  expect(text).toContain(written)
  expect(parseMeetingRecord(text)).toEqual({ ...record, ...read })
  expect(parseMeetingRecord(text.replace('started', 'begun'))).toMatchObject({ kind: 'ended' })
})

it.each([
  ['of epoch 0', { groupId: GROUP, keyEpoch: 0, key }, `0a10${GROUP}1a20${'ab'.repeat(32)}`],
  [
    'with that of the announcement',
    { groupId: GROUP, keyEpoch: 300, key, announcement: { epoch: 0, key } },
    `0a10${GROUP}10ac021a20${'ab'.repeat(32)}20002a20${'ab'.repeat(32)}`,
  ],
])('sends a key %s', (_, frame, bytes) => {
  expect(encodeKeyDistFrame(frame)).toEqual(hexToBytes(bytes))
  expect(decodeKeyDistFrame(hexToBytes(bytes))).toEqual(frame)
})

it('passes over an announcement key that is none', () => {
  const bytes = hexToBytes(`0a10${GROUP}1a01ff20052a1f${'ab'.repeat(31)}`)
  expect(decodeKeyDistFrame(bytes)).toEqual({
    groupId: GROUP,
    keyEpoch: 0,
    key: Uint8Array.of(255),
  })
})

it.each([
  [undefined, GROUP],
  [0, `${GROUP}0000000000000000`],
  [2 ** 32 + 5, `${GROUP}0000000100000005`],
])('asks for the key of epoch %s', (epoch, bytes) => {
  expect(encodeKeyReqFrame(GROUP, epoch)).toEqual(hexToBytes(bytes))
  expect(decodeKeyReqFrame(hexToBytes(bytes))).toEqual({
    groupId: GROUP,
    ...(epoch !== undefined && { epoch }),
  })
})
