/*
 * Builds the steps for the relay's own information, for user names and media, and for wallet
 * backups. Relay and backup steps are functions because ports, peer id and phone come from the
 * running network; the name steps are fixed. Steps without `at` go to the relay, the others to the
 * store that holds the address. Within a list the order counts, as a name must be claimed before
 * it is renamed or released.
 */
import { generateSignerKey, signPayload } from '@quorl/crypto-app-sdk'
import { expect } from 'vitest'
import { base64, fromHex, hex, sha256 } from '../../lib/bytes.ts'
import type { Json } from '../../lib/json.ts'
import { createWallet, keccak256 } from '../../lib/wallet.ts'
import type { ServiceNetwork } from '../../network.ts'
import { A, alice, b64, NOW, n, type Step, signText, timestamp } from './steps.ts'

const atRelay = (path: string, body: Json, answer: Json = {}): Step => ({ path, body, answer })
/**
 * The answer comes before the body here, unlike in `atRelay`, since several of these requests have
 * no parameters. The body travels as the query string.
 */
const get = (path: string, answer: Json, body: Json = {}): Step => ({
  path,
  method: 'GET',
  body,
  answer,
})

export function relaySteps({ services, relays: [relay] }: ServiceNetwork): Step[] {
  const [host, { peerId, address }] = ['127.0.0.1', relay]
  const port = Number(new URL(services.relayRestUrls[0]).port)
  // The lookup below must lead to this store, which is why it expects `shard_id` 0.
  const storePort = Number(new URL(services.storeSwarm0Url).port)
  const record = {
    peerId,
    wakuMultiaddrs: [address],
    rest: { host, port, scheme: 'http' },
    clusterId: 57180,
    shards: [0],
  }
  const name = '_threshold._tcp.quorl.example'
  // 33 is the number of the SRV type, which the query gives by name. The data holds priority,
  // weight, port and target, and the target ends in a dot as a full domain name.
  const first = { name, type: 33, TTL: 60, data: `1 0 ${port} ${host}.` }

  return [
    get('/relays', { relays: [{ host, port }] }),
    get('/v1/relays', {
      relays: [{ ...record, advertisedAt: NOW, ttlSec: 300, sig: expect.any(String) }],
    }),
    get('/v1/relay-stat', {
      peerId,
      clients: expect.any(Number),
      maxClients: 1000,
      cpu: 0,
      accepting: true,
      sampledAt: NOW,
    }),
    atRelay(
      '/v1/swarm-lookup',
      { type: 'backup', addr: '0x02ff' },
      { endpoints: [{ host, http_port: storePort }], ttl_seconds: 300, shard_id: 0 },
    ),
    ...['/dns-query', '/resolve'].map((path) =>
      get(
        path,
        { Status: 0, Answer: [first, expect.anything(), expect.anything()] },
        { name, type: 'SRV' },
      ),
    ),
    {
      path: '/v1/push/key/get',
      at: A,
      body: { ownerDid: b64(A) },
      answer: { keyId: 1, pubkey: expect.stringMatching(/^.{43}=$/), notAfter: expect.any(String) },
    },
  ]
}

const { signerPub, did, sigAcctIk } = alice.grant
/**
 * The same three values under the names with underscores that the relay's operations read.
 */
const grant = { signer_pub: signerPub, did, sig_acct_ik: sigAcctIk }

/** `name` is the hex of its length and its letters. The version is the present moment. */
export function writeName(verb: string, name: string): Step {
  // A protobuf message in hex: the account in field 1, the name in field 2, the version in field
  // 3. `name` brings its own length, so '03416461' is three letters and '00' an empty name. The
  // version is written out and doesn't follow NOW by itself.
  const payload = fromHex(`0a10${A}12${name}1880d095ffbc31`)
  const sig_signer = base64(signPayload(alice.signer, payload))
  return atRelay(`/v1/username/${verb}`, { payload: base64(payload), sig_signer, grant })
}

const card = { did: `did:vq:${A}`, nickname: '', avatar_url: 'picture' }
const key = `avatar/${'0c'.repeat(32)}`

/** Alice has a profile by now. */
export const nameSteps: Step[] = [
  writeName('claim', '03416461'),
  atRelay('/v1/resolve', { username: 'ada' }, { ...card, username: 'Ada' }),
  writeName('rename', '03457665'),
  atRelay('/v1/search', { q: 'A' }, { results: [] }),
  atRelay('/v1/search', { q: 'ev' }, { results: [{ ...card, username: 'Eve' }] }),
  writeName('release', '00'),
  atRelay('/v1/resolve', { did: A }, card),
  atRelay(
    '/v1/media/presign',
    { key, method: 'put', grant, sig_signer: signText(alice.signer, `presign:v1:put:${key}`) },
    { url: expect.stringContaining('http://127.0.0.1:') },
  ),
]

/** A wallet leaves a share with each threshold node, and deletes the backup that the phone made. */
export function backupSteps({ phone }: ServiceNetwork): Step[] {
  const wallet = createWallet()
  // Runs while the steps are built, so the phone's backup is there before the first of them is
  // sent.
  phone.createAccount({ address: wallet.address })
  // Where the store keeps the wallet's backup. The same hash is the `index` in the bodies and part
  // of what the temporary key signs.
  const at = hex(sha256(Buffer.from('wallet\0'), wallet.address))

  /** Nodes take each signature once. */
  function prove() {
    // The random bytes below are constant, so it is this new key that makes each proof differ from
    // the last.
    const eph = generateSignerKey()
    const random = '05'.repeat(16)
    // The 100 is the last epoch of the proof and must equal `max_epoch` and `maxEpoch` below.
    const request = hex(keccak256(eph.publicKey, fromHex(n(100) + random)))
    const purpose = 'that you can use this DID identity for encrypted communication.'
    const text = Buffer.from(`Use this signature to verify ${purpose}\n\nRequest: 0x${request}`)
    const signature = wallet.sign(text)
    const bound = sha256(Buffer.from('kestro.threshold.v2/sig_eph'), eph.publicKey, fromHex(at))
    const common = {
      address: base64(wallet.address),
      challenge: base64(text),
      randomness: b64(random),
    }
    // The last of the 65 bytes is 27 or 28 in a wallet's signature and is sent as 0 or 1. `with`
    // returns a copy and leaves `signature` as it was.
    const sigWallet = base64(signature.with(64, signature[64] - 27))
    const [ephPk, sigEph] = [base64(eph.publicKey), base64(signPayload(eph, bound))]
    // One proof in two spellings: the threshold nodes take underscores and a number, the stores
    // take camel case and the epoch as a string.
    return {
      web3: { ...common, sig_wallet: sigWallet, eph_pk: ephPk, max_epoch: 100, sig_eph: sigEph },
      gating: { wallet: { ...common, sigWallet, ephPk, maxEpoch: '100', sigEph } },
    }
  }

  // All requests to the store share this proof, whereas each request to a threshold node gets its
  // own.
  const { gating } = prove()
  const atStore = (path: string, answer: Json, more: Json = {}): Step => ({
    path,
    at,
    body: { index: b64(at), gating, ...more },
    answer,
  })

  // Each share has 33 bytes, so its sealed box has 33 + 48 = 81, which base64 writes as 108
  // characters without padding. The deletion stands between two equal requests: the first finds
  // the backup, the second doesn't.
  return [
    ...['', '/t/1', '/t/2', '/t/3'].flatMap((node) => [
      atRelay(`${node}/v2/backup`, { web3: prove().web3, share: b64('01'.repeat(33)) }),
      // A sealed box is 48 bytes longer than its content.
      atRelay(
        `${node}/v2/recover`,
        { web3: prove().web3 },
        { enc_share: expect.stringMatching(/^.{108}$/) },
      ),
    ]),
    atStore(
      '/v1/pwhint/put',
      { storedAt: timestamp },
      { hint: { hintEnc: b64('41'), enabled: true } },
    ),
    atStore('/v1/backup/get', {
      found: true,
      blobs: { encBlob: expect.any(String), encSalt: expect.any(String) },
    }),
    atStore('/v1/backup/delete', { deleted: true }),
    atStore('/v1/backup/get', { found: false }),
  ]
}
