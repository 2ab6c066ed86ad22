/*
 * Runs whole recoveries against a test network: a login is proven by a gate, the nodes' shares
 * give back the wrapping key, and that key opens the backup fetched from the stores. The same gate
 * serves twice, first for the nodes and then, with its fields renamed, for the stores. Success is
 * judged by comparing the recovered account key with the one the simulated phone created.
 */
import {
  deriveContentKey,
  generateEphemeralKey,
  openBackup,
  shamirSplit,
  thresholdIndexWallet,
} from '@quorl/crypto-app-sdk'
import { createWallet, type ServiceNetwork } from '@quorl/dev-network'
import { describe, expect, it } from 'vitest'
import { b64ToHex, bytesToB64, computeNonce, thresholdIndexOidc } from '../../lib/index.ts'
import { type BackupBlobs, createAccountGateway } from '../accounts/index.ts'
import { testNetwork } from '../testing/network.ts'
import { watchProofs } from '../testing/proofs.ts'
import { signIn } from '../testing/signed-in.ts'
import { createThresholdClient } from './client.ts'
import type { GateFields, WalletGate, WalletSigner } from './gates.ts'
import { createThresholdDiscovery } from './srv.ts'

const accountKey = (wrapKey: Uint8Array, blobs: BackupBlobs | null, password = '') => {
  const sealed = {
    encBlob: b64ToHex(blobs?.encBlob ?? ''),
    encSalt: b64ToHex(blobs?.encSalt ?? ''),
  }
  return openBackup(sealed, deriveContentKey(wrapKey, password)).ik
}

/**
 * Leaves out max_epoch, because the two logins send it differently: a wallet as the text '100', a
 * provider's login as a number.
 */
const asGating = ({ eph_pk, randomness, sig_eph }: GateFields) => ({
  ephPk: eph_pk,
  randomness,
  sigEph: sig_eph,
})

/**
 * The '100' has to equal the epoch that buildWeb3Gate put into the signed digest.
 */
const walletGating = (gate: WalletGate) => {
  const { address, challenge, sig_wallet: sigWallet } = gate
  return { wallet: { ...asGating(gate), address, challenge, sigWallet, maxEpoch: '100' } }
}

/** A wallet whose backup belongs on the second of two stores, and not on the configured one. */
function newWallet(): WalletSigner {
  const { address, sign } = createWallet()
  // An even first byte of the index means the first store, so another wallet is drawn until the
  // byte is odd: 6 is thrown away, 7 is kept. About half of all wallets pass, so the recursion
  // ends soon.
  if (thresholdIndexWallet(address)[0] % 2 === 0) return newWallet()
  return { address, signChallenge: async (challenge) => sign(challenge) }
}

function clientsOn(net: ServiceNetwork) {
  const { json, store, clock } = signIn(net)
  const [threshold, backups] = [createThresholdClient(json), createAccountGateway(store)] as const
  return { threshold, backups, clock, nodes: net.services.thresholdNodes, check: watchProofs(net) }
}

describe('a login that is proven in every field', { timeout: 60_000 }, () => {
  it('gets its account back from Google', async () => {
    const net = await testNetwork()
    const { threshold, backups, nodes, check } = clientsOn(net)
    const claims = { sub: '10001', aud: 'desk', iss: 'https://accounts.google.com' }
    const account = net.phone.createAccount(claims, { password: 'horse' })

    const eph = generateEphemeralKey()
    const [maxEpoch, randomness] = [142, new Uint8Array(16).fill(5)]
    // The same sixteen bytes of 5 as one number in decimal, the form that computeNonce can turn
    // into a BigInt.
    const random = BigInt(`0x${'05'.repeat(16)}`).toString()
    // The nonce must exist before the token, and the gate below must repeat the key, epoch and
    // randomness used here; otherwise the token would vouch for some other key.
    const nonce = computeNonce(eph.ephPkHi, eph.ephPkLo, maxEpoch, random)
    const idToken = net.phone.idToken(claims, nonce)
    const login = { kind: 'google', ...claims, idToken, eph, maxEpoch, randomness } as const
    const gate = threshold.buildOidcGate(login)
    const wrapKey = await check(threshold.recoverSharesOidc({ gate, eph, nodes, k: 2 }))

    const gating = { oidc: { ...asGating(gate), idToken, maxEpoch } }
    const index = bytesToB64(thresholdIndexOidc('google', claims.sub, claims.aud, claims.iss))
    const blobs = await check(backups.storeGetBackup({ index, gating }))
    expect(accountKey(wrapKey, blobs, 'horse')).toEqual(account.ik)
  })

  it('gets its account back from a wallet, and takes its backup from every store', async () => {
    const net = await testNetwork({ routed: true })
    const { threshold, backups, nodes, check } = clientsOn(net)
    const signer = newWallet()
    // No password is set here, so accountKey is later called with its default.
    const account = net.phone.createAccount({ address: signer.address })

    const { gate, eph } = await threshold.buildWeb3Gate(signer, 'read')
    const wrapKey = await check(threshold.recoverSharesWeb3({ gate, eph, nodes, k: 2 }))
    const gating = walletGating(gate)
    const index = bytesToB64(thresholdIndexWallet(signer.address))
    const blobs = await check(backups.storeGetBackup({ index, gating }))
    expect(accountKey(wrapKey, blobs)).toEqual(account.ik)

    const noHint = { hintEnc: new Uint8Array(), enabled: false }
    // Changing or deleting a backup takes a gate whose challenge states the write purpose, so the
    // wallet signs a second time.
    const forWriting = walletGating((await threshold.buildWeb3Gate(signer, 'write')).gate)
    await check(backups.putPasswordHint(index, noHint, forWriting), 'hintEnc enabled')
    expect(await check(backups.storeDeleteBackup({ index, gating: forWriting }))).toBe(true)
    // Asks with the earlier read gate, which found the backup before, so null here comes from the
    // deletion.
    expect(await backups.storeGetBackup({ index, gating })).toBeNull()
  })

  it('leaves shares with the nodes that it finds by name, for its wallet alone', async () => {
    const net = await testNetwork({ routed: true })
    const { threshold, clock, check } = clientsOn(net)
    const { backupWeb3, recoverWeb3 } = threshold
    const resolvers = [`${net.services.nameBaseUrl}/dns-query`]
    const { resolveThresholdNodes } = createThresholdDiscovery({ ...clock, resolvers })
    // With an empty fallback, nodes can only come from the name lookup.
    const nodes = await resolveThresholdNodes([], '_threshold._tcp.quorl.example')
    expect(nodes.map(({ shareIndex }) => shareIndex)).toEqual([1, 2, 3])

    const [signer, wrapKey] = [newWallet(), new Uint8Array(32).fill(7)]
    // Splits the key into three shares, two of which are enough to rebuild it.
    const shares = { shares: shamirSplit(wrapKey, 2, 3), meta: { k: 2, n: 3 } }
    await check(backupWeb3({ signer, nodes, ...shares }), 'share k n share_index version')
    // Without the first node, shares 2 and 3 have to be enough.
    expect(await recoverWeb3({ signer, nodes: nodes.slice(1), k: 2 })).toEqual(wrapKey)

    // Claims the signer's address but signs with the key of a different wallet. The expected
    // message counts 0 of the 2 needed shares, so no node gave one out.
    const impostor = { ...newWallet(), address: signer.address }
    await expect(recoverWeb3({ signer: impostor, nodes, k: 2 })).rejects.toThrow('仅取回 0/2')
  })
})
