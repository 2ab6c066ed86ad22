import { thresholdIndexWallet } from '@quorl/crypto-app-sdk'
import type {
  BackupGating,
  OidcGate,
  ThresholdClient,
  ThresholdNode,
  WalletGate,
  WalletSigner,
} from '../../../gateways/index.ts'
import {
  accountSeedOidc,
  accountSeedWallet,
  bytesToB64,
  decodeJwtClaims,
  hexToBytes,
  type OidcKind,
  thresholdIndexOidc,
} from '../../../lib/index.ts'
import { randomnessBytes, type ZkMaterial } from '../device/index.ts'

/** A provider's token, with the key, epoch and randomness that its nonce was made of. */
export type OidcLogin = Parameters<ThresholdClient['buildOidcGate']>[0]

export interface WalletLogin {
  /** 0x and 40 hex digits. */
  readonly address: string
  web3SignChallenge(challenge: Uint8Array): Promise<Uint8Array>
  readonly password?: string
}

/** Whose backup is changed: a wallet signs for that once more. */
export type BackupOwner = { readonly kind: 'oidc' } | ({ readonly kind: 'wallet' } & WalletLogin)

/** What the token was asked for with. */
export type LoginMaterial = Pick<ZkMaterial, 'eph' | 'maxEpoch' | 'randomness'>

/** `issuer` stands in for a token that names none. */
export function oidcLogin(
  material: LoginMaterial,
  idToken: string,
  kind: OidcKind,
  issuer: string,
): OidcLogin {
  const { sub = '', aud = '', iss = issuer } = decodeJwtClaims(idToken)
  const { eph, maxEpoch } = material
  return { idToken, kind, sub, aud, iss, eph, maxEpoch, randomness: randomnessBytes(material) }
}

export const walletSigner = ({ address, web3SignChallenge }: WalletLogin): WalletSigner => ({
  address: hexToBytes(address),
  signChallenge: web3SignChallenge,
})

/** Which nodes to ask, and how many of their shares make the key. */
export interface Quorum {
  readonly nodes: readonly ThresholdNode[]
  readonly k: number
}

/** A login as it is proven to the stores and to the nodes that hold the key of its backup. */
export interface ProvenLogin {
  /** Of the backup, in base64. */
  readonly index: string
  readonly gating: BackupGating
  /** `opens` tells whether a key is the right one: a damaged share makes another. */
  recoverKey(opens?: (wrapKey: Uint8Array) => boolean): Promise<Uint8Array>
  /** What the account is named by. */
  seedFrom(salt: string): bigint
}

export const toStoreWalletGating = (gate: WalletGate): BackupGating => ({
  wallet: {
    address: gate.address,
    challenge: gate.challenge,
    sigWallet: gate.sig_wallet,
    ephPk: gate.eph_pk,
    sigEph: gate.sig_eph,
    maxEpoch: String(gate.max_epoch),
    randomness: gate.randomness,
  },
})

const toStoreOidcGating = (gate: OidcGate): BackupGating => ({
  oidc: {
    idToken: gate.id_token,
    ephPk: gate.eph_pk,
    maxEpoch: gate.max_epoch,
    randomness: gate.randomness,
    sigEph: gate.sig_eph,
  },
})

export function proveOidc(
  client: Pick<ThresholdClient, 'buildOidcGate' | 'recoverSharesOidc'>,
  login: OidcLogin,
  quorum: Quorum,
): ProvenLogin {
  const { kind, sub, aud, iss, eph } = login
  const gate = client.buildOidcGate(login)
  return {
    index: bytesToB64(thresholdIndexOidc(kind, sub, aud, iss)),
    gating: toStoreOidcGating(gate),
    recoverKey: (opens) => client.recoverSharesOidc({ ...quorum, gate, eph, opens }),
    seedFrom: (salt) => accountSeedOidc(kind, sub, aud, iss, salt),
  }
}

/** The wallet asks its owner for a signature. */
export async function proveWallet(
  client: Pick<ThresholdClient, 'buildWeb3Gate' | 'recoverSharesWeb3'>,
  login: WalletLogin,
  quorum: Quorum,
): Promise<ProvenLogin> {
  const signer = walletSigner(login)
  const { gate, eph } = await client.buildWeb3Gate(signer, 'read')
  return {
    index: bytesToB64(thresholdIndexWallet(signer.address)),
    gating: toStoreWalletGating(gate),
    recoverKey: (opens) => client.recoverSharesWeb3({ ...quorum, gate, eph, opens }),
    seedFrom: (salt) => accountSeedWallet(login.address, salt),
  }
}
