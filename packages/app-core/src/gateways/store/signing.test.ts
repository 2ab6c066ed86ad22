/*
 * Checks the byte forms and the proof against Node's own crypto, so that the signer is not judged
 * by itself.
 */
import { createPrivateKey, createPublicKey, verify } from 'node:crypto'
import { expect, it } from 'vitest'
import { utf8 } from '../../lib/index.ts'
import { did16, proof, u64BE } from './signing.ts'

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex')

// Values wrap at 64 bits: 2 to the 64th plus 5 leaves 5, and -1 sets every bit.
it.each([
  [1, '0000000000000001'],
  ['1767225600000', '0000019b76daa800'],
  [2n ** 64n - 1n, 'ffffffffffffffff'],
  [2n ** 64n + 5n, '0000000000000005'],
  [-1, 'ffffffffffffffff'],
])('writes %s in 8 bytes', (value, bytes) => expect(hex(u64BE(value))).toBe(bytes))

it('names an account by 16 bytes', () => {
  // Mixed case and another DID method must still give the same 16 bytes.
  const body = '00112233445566778899AABBCCDDEEFF'
  expect(hex(did16(`did:vorlink:${body}`))).toBe(body.toLowerCase())
})

it('proves a request with the signer key and the grant of the session', () => {
  const seed = '11'.repeat(32)
  // Node gets the key as PKCS#8, so the 32-byte seed follows a DER header.
  const pkcs8 = Buffer.from(`302e020100300506032b657004220420${seed}`, 'hex')
  const publicKey = createPublicKey(createPrivateKey({ key: pkcs8, format: 'der', type: 'pkcs8' }))
  // The raw public key is the last 32 bytes of the SPKI form.
  const signerPub = hex(publicKey.export({ format: 'der', type: 'spki' }).subarray(-32))
  const did = `did:vq:${'22'.repeat(16)}`
  const grant = { signerPub, did, sigAcctIK: '33'.repeat(64) }

  const session = { did, deviceId: '44'.repeat(16), signerSk: seed, signerPub, grant }
  const canonical = utf8('kestro:test:v1')
  const { grant: wire, sigSigner } = proof(session, canonical)

  expect(verify(null, canonical, publicKey, Buffer.from(sigSigner, 'base64'))).toBe(true)
  // Relies on the member order of `wireGrant`; the DID arrives without its prefix.
  expect(Object.values(wire).map((text) => Buffer.from(text, 'base64').toString('hex'))).toEqual([
    signerPub,
    '22'.repeat(16),
    '33'.repeat(64),
  ])
})
