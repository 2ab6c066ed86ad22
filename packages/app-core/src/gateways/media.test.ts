/*
 * Checks how the address for one media object is obtained: what is sent and signed, which keys and
 * answers are refused, and that the address then works for storing and fetching. The scripted
 * server gives a fixed reply and keeps the requests it got, so an empty list proves that nothing
 * was sent. The last test runs the whole way against a test network instead.
 */
import { createHash, createPublicKey, verify } from 'node:crypto'
import { expect, it } from 'vitest'
import { createJsonClient, fetchText } from './http/index.ts'
import { createMediaGateway, mediaKey } from './media.ts'
import { activateCore } from './testing/core.ts'
import { testNetwork } from './testing/network.ts'
import { watchProofs } from './testing/proofs.ts'
import { answer, scriptedServer } from './testing/scripted-server.ts'
import { signIn } from './testing/signed-in.ts'

const did = `did:vq:${'22'.repeat(16)}`
/**
 * This and `signerPub` are one Ed25519 pair: what the first signs is verified with the second, so
 * they can only change together.
 */
const seed = '9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60'
const signerPub = 'd75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a'
const grant = { signerPub, did, sigAcctIK: '33'.repeat(64) }
const session = { did, deviceId: '44'.repeat(16), signerSk: seed, signerPub, grant }

async function mediaService(reply: object, signedIn = true) {
  const { base, requests } = await scriptedServer(answer(200, reply))
  activateCore({ nameBaseUrl: base })
  const { httpPostJson } = createJsonClient(fetchText)
  const loadDeviceSession = async () => (signedIn ? session : null)
  return { ...createMediaGateway({ httpPostJson, loadDeviceSession }), requests }
}

it('asks for one object and one method, signed by the device', async () => {
  const { presignMedia, requests } = await mediaService({ url: 'https://objects/x' })
  const key = mediaKey('ab'.repeat(32))
  expect(await presignMedia(key, 'get')).toBe('https://objects/x')

  const [{ url, body }] = requests
  // The signature is taken out first, so that the rest can be compared as a whole and an extra
  // field would fail the test.
  const { sig_signer, ...request } = JSON.parse(body)
  // Hex values travel as the base64 of their bytes; the DID loses its `did:vq:` prefix and becomes
  // 16 bytes.
  expect([url, request]).toEqual([
    '/v1/media/presign',
    {
      key: `media/${'ab'.repeat(32)}`,
      method: 'get',
      grant: {
        signer_pub: Buffer.from(signerPub, 'hex').toString('base64'),
        did: Buffer.alloc(16, 0x22).toString('base64'),
        sig_acct_ik: Buffer.alloc(64, 0x33).toString('base64'),
      },
    },
  ])
  // Node takes a raw Ed25519 public key as a JWK, whose `x` has to be base64url and not plain
  // base64.
  const x = Buffer.from(signerPub, 'hex').toString('base64url')
  const publicKey = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' })
  // The signed text names both method and key, so a signature for `get` does not hold for `put` or
  // for another object.
  const signed = Buffer.from(`presign:v1:get:media/${'ab'.repeat(32)}`)
  expect(verify(null, signed, publicKey, Buffer.from(sig_signer, 'base64'))).toBe(true)
})

it('sends nothing while nobody is signed in, and refuses an answer without an address', async () => {
  const signedOut = await mediaService({ url: 'https://objects/x' }, false)
  // `k` does not start with `media/` and so passes the check of the name; the refusals here come
  // from the missing session and the missing address.
  await expect(signedOut.presignMedia('k', 'put')).rejects.toMatchObject({ code: 'ERR_NO_SESSION' })
  expect(signedOut.requests).toEqual([])
  const { presignMedia } = await mediaService({})
  await expect(presignMedia('k', 'put')).rejects.toMatchObject({ code: 'ERR_PRESIGN' })
})

it.each([
  ['https://name.example', 'https://objects/x', true],
  ['https://name.example', 'http://192.168.1.1/apply.cgi', false],
  ['https://name.example', '/apply.cgi', false],
  ['http://127.0.0.1:8080', 'http://127.0.0.1:8081/x', true],
])('behind the service %s, goes to %s: %s', async (nameBaseUrl, url, goes) => {
  activateCore({ nameBaseUrl })
  const { presignMedia } = createMediaGateway({
    httpPostJson: async () => ({ url }),
    loadDeviceSession: async () => session,
  })
  // A refusal is turned into its code, so that one comparison serves both outcomes.
  const address = presignMedia(mediaKey('ab'.repeat(32)), 'get').catch(({ code }) => code)
  expect(await address).toBe(goes ? url : 'ERR_PRESIGN')
})

it('signs nothing for an object that a peer could have made up', async () => {
  const { presignMedia, requests } = await mediaService({ url: 'https://objects/x' })
  // The last case ends in a newline: without the `m` flag, `$` in JavaScript matches only at the
  // very end, so the pattern refuses it.
  for (const sha256 of ['../x', '', `${'ab'.repeat(32)}/x`, `${'ab'.repeat(32)}\n`]) {
    const refused = presignMedia(mediaKey(sha256), 'get')
    await expect(refused).rejects.toMatchObject({ code: 'ERR_PRESIGN' })
  }
  expect(requests).toEqual([])
})

it('stores an object and fetches it again, with no other key or method than it signed', async () => {
  const net = await testNetwork()
  const { json, loadDeviceSession } = signIn(net)
  const { presignMedia } = createMediaGateway({ ...json, loadDeviceSession })
  const sealed = Buffer.from('sealed')
  // The key check wants 64 hex digits after `media/`, which is just what a SHA-256 digest gives.
  const key = mediaKey(createHash('sha256').update(sealed).digest('hex'))
  const check = watchProofs(net)
  const put = await fetch(await check(presignMedia(key, 'put')), { method: 'PUT', body: sealed })
  expect(put.status).toBe(200)
  const fetched = await fetch(await check(presignMedia(key, 'get')))
  expect(await fetched.text()).toBe('sealed')
})
