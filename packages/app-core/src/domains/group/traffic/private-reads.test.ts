import { expect, it } from 'vitest'
import { bytesToHex, hexToBytes } from '../../../lib/index.ts'
import {
  decodePrivacyReadPayload,
  encodePrivacyReadPayload,
  openPrivacyReadReferences,
} from './private-reads.ts'

const GROUP = '0f'.repeat(16)
const key = new Uint8Array(32).fill(7)
const marks = [
  { signPub: hexToBytes('a1'.repeat(32)), seq: 2 ** 32 + 5 },
  { signPub: hexToBytes('b2'.repeat(32)), seq: 1 },
]
const markHex = `${'a1'.repeat(32)}0000000100000005${'b2'.repeat(32)}0000000000000001`
const headerHex = Buffer.from('quorl:private-read:v1').toString('hex').padEnd(80, '0')

const decode = (hex: string, keyEpoch = 0, nonce: Uint8Array = new Uint8Array(24)) =>
  decodePrivacyReadPayload(GROUP, {
    groupId: hexToBytes(GROUP),
    groupAddr: new Uint8Array(),
    signPub: new Uint8Array(),
    anonSig: new Uint8Array(),
    keyEpoch,
    nonce,
    ciphertext: hexToBytes(hex),
  })

const read = marks.map(({ signPub, seq }) => ({ signPubHex: bytesToHex(signPub), seq }))

it('lets everybody see up to which message somebody has read', () => {
  const { ciphertext, keyEpoch, nonce } = encodePrivacyReadPayload(GROUP, marks)
  expect([bytesToHex(ciphertext), keyEpoch, nonce.length]).toEqual([markHex, 0, 24])
  expect(decode(markHex)).toEqual({ gid: GROUP, marks: read })
})

it('seals which messages exactly', () => {
  const references = ['1c', '2d', '3e'].map((byte) => byte.repeat(32))
  const payload = encodePrivacyReadPayload(GROUP, marks, { key, epoch: 3, references })
  const hex = bytesToHex(payload.ciphertext)
  expect([hex.length / 2, hex.startsWith(markHex + headerHex)]).toEqual([280, true])
  expect(hex.slice(-48)).toBe('0'.repeat(48))

  const receipt = decode(hex, payload.keyEpoch, payload.nonce)
  expect(receipt?.marks).toEqual(read)
  expect(receipt && openPrivacyReadReferences(receipt, key)).toEqual(references)
  expect(() => receipt && openPrivacyReadReferences(receipt, new Uint8Array(32))).toThrow()
})

it.each([[[]], [['1C'.repeat(32)]], [['1c']]])('refuses to seal %j', (references) => {
  const exact = { key, epoch: 3, references }
  expect(() => encodePrivacyReadPayload(GROUP, marks, exact)).toThrow('ERR_PRIVACY_READ_LENGTH')
})

it.each([
  ['a byte too many', `${markHex}00`],
  ['a header with one block', headerHex + '00'.repeat(40)],
  ['something where nothing may stand', `${headerHex}${'00'.repeat(40)}${'00'.repeat(39)}01`],
])('takes %s for no receipt', (_, hex) => expect(decode(hex)).toBeUndefined())

it('passes over a mark without a number', () =>
  expect(decode('c3'.repeat(32) + '0'.repeat(16) + markHex)?.marks).toEqual(read))
