/*
 * Recovers account backups by two kinds of login, on a service network started for each test. The
 * first test proves a Google login, combines the shares of the threshold nodes into a wrapping
 * key, and opens the stored backup with it and the password. The second proves a wallet by its
 * signature and tries requests that must be refused. Both use the shares helper, whose choice of
 * nodes decides which of them have already answered a key.
 */
import {
  deriveContentKey,
  generateEphemeralKey,
  openBackup,
  openThresholdShare,
  shamirCombine,
  thresholdEphSig,
  thresholdIndexOidc,
  thresholdIndexWallet,
  thresholdWalletChallenge,
} from '@quorl/crypto-app-sdk'
import { expect, it, onTestFinished } from 'vitest'
import { base64, hex } from '../lib/bytes.ts'
import type { Json } from '../lib/json.ts'
import { createWallet } from '../lib/wallet.ts'
import { startServiceNetwork } from '../network.ts'
import { loginNonce } from '../store/gates.ts'
import { post } from '../testing/store-client.ts'

const randomness = new Uint8Array(16).fill(5)

async function network() {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  // The first node is left out, which shows that two shares are enough and leaves that node
  // unasked. The key must be the one whose public half is in the gate, since a node seals its
  // share to that.
  const shares = async (gate: Json, key: Parameters<typeof openThresholdShare>[1]) => {
    const nodes = net.services.thresholdNodes.slice(1)
    const replies = await Promise.all(
      nodes.map(({ baseUrl }) => post(baseUrl, '/v2/recover', gate)),
    )
    return replies.map(({ body }) =>
      openThresholdShare(Buffer.from(String(body.enc_share), 'base64'), key),
    )
  }
  const backup = (index: Uint8Array, gating: Json) =>
    post(net.services.storeSwarm0Url, '/v1/backup/get', { index: base64(index), gating })
  return { net, shares, backup }
}

/**
 * The store gives its blobs as base64, while openBackup gets them as hex.
 */
const fromBase64Hex = (value: unknown) => hex(Buffer.from(String(value), 'base64'))

it('gives an account back to its Google login and password', async () => {
  const { net, shares, backup } = await network()
  const claims = { sub: '10001', aud: 'desk', iss: 'https://accounts.google.com' }
  const account = net.phone.createAccount(claims, { password: 'horse' })
  const eph = generateEphemeralKey()
  const ephPk = base64(eph.publicKey)
  const index = thresholdIndexOidc('google', claims.sub, claims.aud, claims.iss)
  const sigEph = base64(thresholdEphSig(eph, index))
  const idToken = net.phone.idToken(claims, loginNonce(eph.publicKey, 142, randomness))
  const rest = { randomness: base64(randomness) }

  const oidc = { id_token: idToken, eph_pk: ephPk, max_epoch: 142, sig_eph: sigEph, ...rest }
  const wrapKey = shamirCombine(await shares({ oidc }, eph))
  const gating = { oidc: { idToken, ephPk, maxEpoch: 142, sigEph, ...rest } }
  const { blobs } = (await backup(index, gating)).body as { blobs: Json }
  const sealed = { encBlob: fromBase64Hex(blobs.encBlob), encSalt: fromBase64Hex(blobs.encSalt) }
  expect(openBackup(sealed, deriveContentKey(wrapKey, 'horse')).ik).toEqual(account.ik)

  // The claims and the nonce are those accepted above, so the refusal comes from the third
  // argument alone.
  const late = net.phone.idToken(claims, loginNonce(eph.publicKey, 142, randomness), 3601_000)
  const expired = { oidc: { ...gating.oidc, idToken: late } }
  expect((await backup(index, expired)).body.code).toBe('ERR_BACKUP_GATING_INVALID')

  // The nonce in the token was made from the first key, so the token proves nothing for another
  // one.
  const stolen = { oidc: { ...gating.oidc, ephPk: base64(generateEphemeralKey().publicKey) } }
  expect((await backup(index, stolen)).body.code).toBe('ERR_BACKUP_GATING_INVALID')
})

it('gives shares to the wallet that signs for them, and to no other', async () => {
  const { net, shares } = await network()
  const wallet = createWallet()
  net.phone.createAccount({ address: wallet.address })
  const eph = generateEphemeralKey()
  const digest = hex(thresholdWalletChallenge(eph, 100, randomness))
  const challenge = Buffer.from(`Use this signature ...\n\nRequest: 0x${digest}`)
  const gate = ({ sign }: typeof wallet) => {
    const signature = sign(challenge)
    // Ethereum signatures commonly end in 27 or 28; taking off 27 sends 0 or 1.
    signature[64] = (signature[64] ?? 0) - 27
    return {
      web3: {
        address: base64(wallet.address),
        challenge: base64(challenge),
        sig_wallet: base64(signature),
        eph_pk: base64(eph.publicKey),
        max_epoch: 100,
        randomness: base64(randomness),
        sig_eph: base64(thresholdEphSig(eph, thresholdIndexWallet(wallet.address))),
      },
    }
  }

  // Share numbers count from 1, so leaving out the first node gives 2 and 3.
  expect((await shares(gate(wallet), eph)).map(({ x }) => x)).toEqual([2, 3])
  // The second node has already answered this key in shares, so asking it again is a reuse. The
  // first has not, so its refusals below are not about reuse.
  const [{ baseUrl } = { baseUrl: '' }, asked = { baseUrl: '' }] = net.services.thresholdNodes
  expect((await post(asked.baseUrl, '/v2/recover', gate(wallet))).status).toBe(403)
  const write = { ...gate(wallet), share: base64(new Uint8Array(33)) }
  const { body: refusal } = await post(baseUrl, '/v2/backup', write)
  expect(refusal).toMatchObject({ error: { message: 'the wallet signed for reading alone' } })
  // All bytes are zero but the last, 27, which gate turns into 0.
  const nobody = { ...wallet, sign: () => new Uint8Array(65).fill(27, 64) }
  for (const signer of [createWallet(), nobody]) {
    const { status, body } = await post(baseUrl, '/v2/recover', gate(signer))
    expect([status, body]).toMatchObject([403, { error: { code: 'ERR_BACKUP_GATING_INVALID' } }])
  }
})
