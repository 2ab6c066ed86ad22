/*
 * Checks the bytes that signedBytes lays out for a request body against bytes written by hand.
 * Each row of the table runs as a test of its own, named after its layout. A row gives only the
 * hex of the fields, and the test body puts the tag in front before it compares.
 */
import { expect, it } from 'vitest'
import { hex } from '../lib/bytes.ts'
import { signedBytes } from './signed-bytes.ts'

/**
 * The padding has to stay: toBytes encodes what it decoded again and refuses text that differs.
 */
const did = 'oaGhoaGhoaGhoaGhoaGhoQ==' // 16 times a1
const peer = 'srKysrKysrKysrKysrKysg==' // 16 times b2
const key = 'w8PDw8PDw8PDw8PDw8PDw8PDw8PDw8PDw8PDw8PDw8M=' // 32 times c3
const [A1, B2, C3] = ['a1'.repeat(16), 'b2'.repeat(16), 'c3'.repeat(32)]

// A row is a layout, a body and the hex of its fields. The text '258' is 0x102 and so ends as
// 0000000000000102, and a version left out of prefs still takes eight zero bytes.
it.each([
  [
    'login:v1 did deviceId timestamp',
    { did, deviceId: peer, timestamp: '258' },
    `${A1}${B2}0000000000000102`,
  ],
  [
    'opk:v1 timestamp oneTimePrekeys[].pub',
    { timestamp: 1, oneTimePrekeys: [{ pub: key }, { pub: key }] },
    `0000000000000001${C3}${C3}`,
  ],
  [
    'presence-put:v1 presence.subjectDid presence.coarseSeen',
    { presence: { subjectDid: did, coarseSeen: 'COARSE_SEEN_EARLIER' } },
    `${A1}06`,
  ],
  [
    'relation-upsert:v1 edge.ownerDid edge.peerDid edge.state',
    { edge: { ownerDid: did, peerDid: peer, state: 'RELATION_STATE_BLOCKED' } },
    `${A1}${B2}02`,
  ],
  // SHA-256 of a1 and b2, 16 times each, whichever comes first
  [
    'presence-batch-get:v1 subjectDids[] timestamp',
    { subjectDids: [peer, did], timestamp: '1' },
    '796e92d22ec7c031a60f113d5bb45c78bec9e0e47cf6b75959f3d89e38a716c90000000000000001',
  ],
  [
    'privacy-put:v1 prefs.ownerDid prefs.version',
    { prefs: { ownerDid: did } },
    `${A1}0000000000000000`,
  ],
  [
    'conv-pref-put:v2 ownerDid pref.sessionAddr pref.version timestamp pref.encryptedGroupDescription',
    {
      ownerDid: did,
      pref: { sessionAddr: key, version: 2, encryptedGroupDescription: 'AQI=' },
      timestamp: 3,
    },
    `${A1}${C3}000000000000000200000000000000030102`,
  ],
  [
    'group-member-update:v1 groupId memberDid op role timestamp',
    { groupId: did, memberDid: peer, op: 'MEMBERSHIP_OP_REMOVE', timestamp: '1' },
    `${A1}${B2}02000000000000000001`,
  ],
  [
    'group-update:v1 groupId confirmJoin timestamp',
    { groupId: did, confirmJoin: true, timestamp: '1' },
    `${A1}010000000000000001`,
  ],
  [
    'my-group-delete:v1 ownerDid groupId groupType expectRev timestamp',
    {
      ownerDid: did,
      groupId: peer,
      groupType: 'GROUP_TYPE_PRIVACY',
      expectRev: '7',
      timestamp: '1',
    },
    `${A1}${B2}0200000000000000070000000000000001`,
  ],
  [
    'push-bind-put:v1 bind.groupAddr bind.signPub bind.devTag bind.ver',
    { bind: { groupAddr: key, signPub: key, devTag: did, ver: '1' } },
    `${C3}${C3}${A1}0000000000000001`,
  ],
])('%s', (layout, body, fields) => {
  const [tag] = layout.split(' ')
  // Nothing separates the tag from the fields. Buffer.from stops without an error at the first
  // pair that is not hex, so a typing mistake in a row shortens the expected bytes.
  const expected = Buffer.concat([Buffer.from(`kestro:${tag}`), Buffer.from(fields, 'hex')])
  expect(hex(signedBytes(layout, body))).toBe(hex(expected))
})
