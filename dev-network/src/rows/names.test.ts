/*
 * Starts a network for each test and talks to its name service over HTTP, signing as accounts made
 * on the phone. One test follows a username through claim, lookup and release; the other follows a
 * picture through its presigned URLs.
 */
import { createHash, randomBytes } from 'node:crypto'
import { signPayload } from '@quorl/crypto-app-sdk'
import { expect, it, onTestFinished } from 'vitest'
import { base64, didBytes, fromHex } from '../lib/bytes.ts'
import type { Json } from '../lib/json.ts'
import { startServiceNetwork } from '../network.ts'
import type { PhoneAccount } from '../state.ts'
import { post, wire } from '../testing/store-client.ts'

async function network() {
  // The network is closed when the test that started it finishes, even if it fails.
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const ask = (path: string, body: Json) => post(net.services.nameBaseUrl, path, body)
  return { net, ask }
}

/**
 * Signs the very bytes that the service will check, and writes the grant with the snake-case names
 * that checkPlainGrant reads.
 */
const proof = ({ signer, grant, did }: PhoneAccount, payload: Uint8Array) => ({
  sig_signer: base64(signPayload(signer, payload)),
  grant: {
    signer_pub: base64(signer.publicKey),
    did: wire(did),
    sig_acct_ik: base64(fromHex(grant.sigAcctIK)),
  },
})

it('gives a name to the first who claims it, whatever its letters', async () => {
  const { net, ask } = await network()
  const [alice, bob] = [net.phone.createAccount(), net.phone.createAccount()]
  const write = async (account: PhoneAccount, verb: string, name: string) => {
    // Tag 0x18 is field 3 as a varint: the version, which is also the time of the claim.
    const time = Buffer.from([0x18, ...varint(Date.now())])
    // Tags 0x0a and 0x12 are fields 1 and 2, each followed by its length in one byte. That is
    // enough for short ASCII names.
    const payload = Buffer.concat([
      Buffer.from([0x0a, 16]),
      didBytes(account.did),
      Buffer.from([0x12, name.length]),
      Buffer.from(name),
      time,
    ])
    const body = { payload: base64(payload), ...proof(account, payload) }
    return (await ask(`/v1/username/${verb}`, body)).status
  }

  expect(await write(alice, 'claim', 'Ada')).toBe(200)
  // Both spellings share the lower-case key ada, so the second claim meets the first.
  expect(await write(bob, 'claim', 'ADA')).toBe(409)
  // The lookup ignores case, but the answer keeps the letters as claimed.
  expect((await ask('/v1/resolve', { username: 'ada' })).body).toMatchObject({
    did: alice.did,
    username: 'Ada',
  })
  expect((await ask('/v1/search', { q: 'da' })).body).toMatchObject({
    results: [{ did: alice.did }],
  })
  // An empty name frees the one that alice held, which lets bob claim it next.
  expect(await write(alice, 'release', '')).toBe(200)
  expect(await write(bob, 'claim', 'ada')).toBe(200)
  expect((await ask('/v1/resolve', { username: 'bob' })).status).toBe(404)
})

function varint(value: number): number[] {
  // Low seven bits first, with 128 added while more follow: 300 gives 172, then 2. It divides
  // because bit shifts would cut a millisecond time to 32 bits.
  return value > 127 ? [(value % 128) + 128, ...varint(Math.floor(value / 128))] : [value]
}

it('keeps a picture under the hash of its bytes', async () => {
  const { net, ask } = await network()
  const alice = net.phone.createAccount()
  const bytes = randomBytes(100_000)
  const key = `media/${createHash('sha256').update(bytes).digest('hex')}`
  const urlTo = async (method: string) => {
    const signed = Buffer.from(`presign:v1:${method}:${key}`)
    const { body } = await ask('/v1/media/presign', { key, method, ...proof(alice, signed) })
    return String(body.url)
  }
  const put = async (body: Uint8Array<ArrayBuffer>) =>
    (await fetch(await urlTo('put'), { method: 'PUT', body })).status

  expect((await fetch(await urlTo('get'))).status).toBe(404)
  // Without its first byte the picture no longer has the hash that its key names.
  expect(await put(bytes.subarray(1))).toBe(400)
  expect(await put(bytes)).toBe(200)
  const got = await fetch(await urlTo('get'))
  expect(got.headers.get('content-length')).toBe('100000')
  expect(Buffer.from(await got.arrayBuffer()).equals(bytes)).toBe(true)
  // This fetch is a GET with a URL that was signed for put, so it is refused.
  expect((await fetch(await urlTo('put'))).status).toBe(403)

  // The fault strikes once, so the first put fails and the same put repeated succeeds.
  net.faults.on({ path: '/objects/', times: 1 }, { status: 503, code: 'ERR_BUSY' })
  expect([await put(bytes), await put(bytes)]).toEqual([503, 200])
})
