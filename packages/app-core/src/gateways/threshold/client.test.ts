/*
 * Tests the threshold client against nodes simulated in memory, with real share splitting and
 * sealing. `nodesWith` gives each node a holding and records the requests, so a test can check
 * both the rebuilt key and how many nodes were asked for it. The later tests look at the gate
 * itself, its wallet signature and its ephemeral signature, and at the order of a backup.
 */
import { createHash, createPublicKey, verify } from 'node:crypto'
import { ed25519 } from '@noble/curves/ed25519.js'
import { generateEphemeralKey, sealToBox, shamirSplit } from '@quorl/crypto-app-sdk'
import { expect, it, vi } from 'vitest'
import { asRecord, asText, b64ToBytes, bytesToB64, type JsonRecord } from '../../lib/index.ts'
import { createThresholdClient } from './client.ts'
import type { WalletSigner } from './gates.ts'

const KEY = new Uint8Array(32).fill(7)
const ADDRESS = new Uint8Array(20).fill(9)

/** What a node holds: the share with this number, nothing, or a fault. The damaged one says 2. */
type Holding = number | 'nothing' | 'fails' | 'rubbish' | 'damaged'

/** Nodes that seal their share to whom the gate names, as the network does. */
function nodesWith(...holdings: Holding[]) {
  // The place in this list is the share's number. Place 0 has x = 0 and a first byte of 1 instead
  // of 7, so a client that used it would rebuild a key other than KEY.
  const shares = [{ x: 0, y: KEY.with(0, 1) }, ...shamirSplit(KEY, 2, 3)]
  // Has a valid number but the wrong y, so combining it with share 1 or 3 gives a wrong key
  // without any error.
  const damaged = { x: 2, y: KEY }
  const asked: { url: string; body: JsonRecord }[] = []
  async function httpPostJson(base: string, path: string, payload: unknown) {
    const body = asRecord(payload)
    asked.push({ url: base + path, body })
    // A node's base URL is just its place as text, which leads back to its holding.
    const holding = holdings[Number(base)]
    if (holding === 'fails') throw new Error('ERR_SERVER')
    const share = typeof holding === 'number' ? shares[holding] : damaged
    if (holding === 'nothing' || holding === 'rubbish') {
      return { enc_share: holding === 'rubbish' ? 'AAAA' : '' }
    }
    // In a recovery the gate is the payload's only member, whether it is called web3 or oidc.
    const { eph_pk } = asRecord(Object.values(body)[0])
    // The gate carries an Ed25519 key, but sealing needs the matching X25519 one.
    const recipient = ed25519.utils.toMontgomery(b64ToBytes(asText(eph_pk)))
    const { x, y } = share
    return { enc_share: bytesToB64(sealToBox(recipient, new Uint8Array([x, ...y]))) }
  }
  const nodes = holdings.map((_, i) => ({ baseUrl: String(i), shareIndex: i + 1 }))
  return { client: createThresholdClient({ httpPostJson }), nodes, asked }
}

const signer: WalletSigner = {
  address: ADDRESS,
  signChallenge: async () => new Uint8Array(65).fill(28),
}

// The number in each row is how many nodes must be asked. In the third row one node throws and the
// next sends a share that cannot be opened, so shares 3 and 1 come from the third and fourth
// requests.
it.each<[string, Holding[], number]>([
  ['the first two', [1, 2, 3], 2],
  ['the next when one holds nothing', ['nothing', 1, 2], 3],
  ['the next when one fails', ['fails', 'rubbish', 3, 1], 4],
  ['the next when one repeats a share', [1, 1, 2], 3],
  ['the next when one would choose the key alone', [0, 3, 2], 3],
])('rebuilds the key from %s', async (_, holdings, requests) => {
  const { client, nodes, asked } = nodesWith(...holdings)
  expect(await client.recoverWeb3({ signer, nodes, k: 2 })).toEqual(KEY)
  expect(asked).toHaveLength(requests)
})

// The first two distinct numbers give a wrong key in each row, so the third request is needed. In
// the last row both 2s are kept: leaving out the damaged one lets the sound 2 combine with 3.
it.each<[string, Holding[]]>([
  ['the first', ['damaged', 1, 3]],
  ['the last that was needed', [1, 'damaged', 3]],
  ['one with the number of a sound one', ['damaged', 2, 3]],
])('does without a damaged share, and asks no node twice: %s', async (_, holdings) => {
  const { client, nodes, asked } = nodesWith(...holdings)
  const { gate, eph } = await client.buildWeb3Gate(signer, 'read')
  const opens = (key: Uint8Array) => Buffer.from(key).equals(KEY)
  expect(await client.recoverSharesWeb3({ gate, eph, nodes, k: 2, opens })).toEqual(KEY)
  expect(asked).toHaveLength(3)
})

it('gives up with too few different shares', async () => {
  // The second 1 adds no new number and the share with x = 0 is dropped, which leaves one of the
  // two needed.
  const { client, nodes } = nodesWith(1, 1, 0)
  const recovery = client.recoverWeb3({ signer, nodes, k: 2 })
  await expect(recovery).rejects.toThrow('仅取回 1/2 片互异分片')
})

// The wallet's recovery values 27 and 28 are sent as 0 and 1, and a 1 stays as it is. A signature
// of 64 bytes has no recovery byte, so its last byte must not be touched.
it.each([
  [65, 27, 0],
  [65, 28, 1],
  [65, 1, 1],
  [64, 28, 28],
])('sends a signature of %d bytes ending in %d with %d at its end', async (length, last, sent) => {
  const { client } = nodesWith()
  const signChallenge = async () => new Uint8Array(length).fill(last)
  const { gate } = await client.buildWeb3Gate({ address: ADDRESS, signChallenge }, 'read')
  expect(b64ToBytes(gate.sig_wallet)).toEqual(new Uint8Array(length).fill(last).with(-1, sent))
})

it('binds the wallet to the key that the shares are sealed to', async () => {
  const signChallenge = vi.fn(signer.signChallenge)
  const { gate, eph } = await nodesWith().client.buildWeb3Gate(
    { ...signer, signChallenge },
    'write',
  )
  const [challenge] = signChallenge.mock.lastCall ?? []
  expect(b64ToBytes(gate.challenge)).toEqual(challenge)
  expect(Buffer.from(challenge ?? []).toString()).toMatch(
    /^Use this signature to verify that you can use this DID identity for encrypted communication\.\n\nRequest: 0x[0-9a-f]{64}$/,
  )
  const sha256 = (...parts: (string | Uint8Array)[]) =>
    parts.reduce((hash, part) => hash.update(part), createHash('sha256')).digest()
  // The ephemeral key signs a digest over a label, itself and this hash of the wallet's address,
  // so the signature fits no other wallet.
  const index = sha256('wallet\0', ADDRESS)
  const x = Buffer.from(eph.publicKey).toString('base64url')
  const key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' })
  const signed = sha256('kestro.threshold.v2/sig_eph', eph.publicKey, index)
  expect(verify(null, signed, key, b64ToBytes(gate.sig_eph))).toBe(true)
})

it('gives each node its own share, and stops at a missing one', async () => {
  // One share for two nodes: the first gets shares[0], and the second fails before its request is
  // sent, so only one request is recorded.
  const { client, nodes, asked } = nodesWith('nothing', 'nothing')
  const login = { kind: 'google', sub: 's', aud: 'a', iss: 'i', idToken: 'token' } as const
  const input = { ...login, eph: generateEphemeralKey(), maxEpoch: 5, randomness: KEY }
  const shares = [{ x: 1, y: KEY }]
  const backup = client.backupOidc({ input, nodes, shares, meta: { k: 2, n: 3 } })
  await expect(backup).rejects.toThrow('缺 share_index=2 的分片')
  expect(asked).toMatchObject([
    {
      url: '0/v2/backup',
      body: {
        oidc: { id_token: 'token', max_epoch: 5 },
        share: bytesToB64(new Uint8Array([1, ...KEY])),
        meta: { k: 2, n: 3, share_index: 1, version: 'v2' },
      },
    },
  ])
})
