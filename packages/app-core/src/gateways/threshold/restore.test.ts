import { deriveContentKey, generateEphemeralKey, openBackup } from '@quorl/crypto-app-sdk'
import { expect, it } from 'vitest'
import { createWallet } from '../../../../../dev-network/src/lib/wallet.ts'
import { b64ToHex, bytesToB64, computeNonce, thresholdIndexOidc } from '../../lib/index.ts'
import { type BackupBlobs, createAccountGateway } from '../accounts/index.ts'
import { testNetwork } from '../testing/network.ts'
import { signIn } from '../testing/signed-in.ts'
import { createThresholdClient } from './client.ts'
import { createThresholdDiscovery } from './srv.ts'

const accountKey = (wrapKey: Uint8Array, blobs: BackupBlobs | null, password = '') => {
  const sealed = {
    encBlob: b64ToHex(blobs?.encBlob ?? ''),
    encSalt: b64ToHex(blobs?.encSalt ?? ''),
  }
  return openBackup(sealed, deriveContentKey(wrapKey, password)).ik
}

it('gives an account back to its Google login', async () => {
  const net = await testNetwork()
  const { json, store } = signIn(net)
  const claims = { sub: '10001', aud: 'desk', iss: 'https://accounts.google.com' }
  const account = net.phone.createAccount(claims, { password: 'horse' })

  const eph = generateEphemeralKey()
  const randomness = new Uint8Array(16).fill(5)
  const random = BigInt(`0x${'05'.repeat(16)}`).toString()
  const idToken = net.phone.idToken(claims, computeNonce(eph.ephPkHi, eph.ephPkLo, 142, random))
  const client = createThresholdClient(json)
  const input = { kind: 'google', ...claims, idToken, eph, maxEpoch: 142, randomness } as const
  const gate = client.buildOidcGate(input)
  const nodes = net.services.thresholdNodes
  const wrapKey = await client.recoverSharesOidc({ gate, eph, nodes, k: 2 })

  const gating = {
    oidc: {
      idToken,
      ephPk: gate.eph_pk,
      maxEpoch: 142,
      randomness: gate.randomness,
      sigEph: gate.sig_eph,
    },
  }
  const index = bytesToB64(thresholdIndexOidc('google', claims.sub, claims.aud, claims.iss))
  const blobs = await createAccountGateway(store).storeGetBackup({ index, gating })
  expect(accountKey(wrapKey, blobs, 'horse')).toEqual(account.ik)
})

it('finds the nodes by name, and gives their shares to the wallet that signs', async () => {
  const net = await testNetwork({ routed: true })
  const { json, clock } = signIn(net)
  const wallet = createWallet()
  net.phone.createAccount({ address: wallet.address })
  const discovery = createThresholdDiscovery({
    ...clock,
    resolvers: [`${net.services.nameBaseUrl}/dns-query`],
  })
  const nodes = await discovery.resolveThresholdNodes([], '_threshold._tcp.quorl.example')
  expect(nodes.map(({ shareIndex }) => shareIndex)).toEqual([1, 2, 3])

  const { recoverWeb3 } = createThresholdClient(json)
  const signerOf = ({ address }: typeof wallet, { sign }: typeof wallet) => ({
    address,
    signChallenge: async (challenge: Uint8Array) => sign(challenge),
  })
  const recover = (signer: ReturnType<typeof signerOf>) => recoverWeb3({ signer, nodes, k: 2 })
  expect(await recover(signerOf(wallet, wallet))).toHaveLength(32)
  await expect(recover(signerOf(wallet, createWallet()))).rejects.toThrow('仅取回 0/2')
})
