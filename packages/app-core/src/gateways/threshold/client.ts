import {
  type KeyPair,
  openThresholdShare,
  type ShamirShare,
  shamirCombine,
} from '@quorl/crypto-app-sdk'
import {
  asRecord,
  asText,
  b64ToBytes,
  bytesToB64,
  concat,
  messageOf,
  type ServicesConfig,
} from '../../lib/index.ts'
import type { JsonClient } from '../http/index.ts'
import {
  buildOidcGate,
  buildWeb3Gate,
  type OidcGate,
  type OidcGateInput,
  type WalletGate,
  type WalletSigner,
} from './gates.ts'

export type ThresholdNode = ServicesConfig['thresholdNodes'][number]

export interface ThresholdMeta {
  readonly k: number
  readonly n: number
  readonly version?: string
}

/** Which nodes to ask, and how many shares rebuild the key. */
interface Quorum {
  readonly nodes: readonly ThresholdNode[]
  readonly k: number
}

interface Shares {
  readonly nodes: readonly ThresholdNode[]
  readonly shares: readonly ShamirShare[]
  readonly meta: ThresholdMeta
}

type Gate = { web3: WalletGate } | { oidc: OidcGate }

export type ThresholdClient = ReturnType<typeof createThresholdClient>

/** The network that keeps the key of each account's backup in shares. */
export function createThresholdClient({ httpPostJson }: Pick<JsonClient, 'httpPostJson'>) {
  async function recoverShare(node: ThresholdNode, gate: Gate, eph: KeyPair) {
    const reply = asRecord(await httpPostJson(node.baseUrl, '/v2/recover', gate))
    const sealed = asText(reply.enc_share)
    return sealed ? openThresholdShare(b64ToBytes(sealed), eph) : undefined
  }

  async function recover({ nodes, k }: Quorum, gate: Gate, eph: KeyPair): Promise<Uint8Array> {
    const shares = new Map<number, ShamirShare>()
    for (const node of nodes) {
      if (shares.size >= k) break
      try {
        const share = await recoverShare(node, gate, eph)
        if (!share) continue
        // The key is the polynomial's value at 0: a share with x = 0 would decide it alone.
        if (share.x === 0 || shares.has(share.x)) {
          const repeated = `返回了重复的分片序号 x=${share.x},跳过`
          console.warn('[threshold] 节点', node.baseUrl, repeated)
          continue
        }
        shares.set(share.x, share)
      } catch (error) {
        console.warn('[threshold] 节点', node.baseUrl, 'recover 失败:', messageOf(error))
      }
    }
    if (shares.size < k) {
      throw new Error(`threshold recover: 仅取回 ${shares.size}/${k} 片互异分片,无法重组 wrap_key`)
    }
    return shamirCombine([...shares.values()])
  }

  async function backup({ nodes, shares, meta }: Shares, gate: Gate): Promise<void> {
    const { k, n, version = 'v2' } = meta
    for (const { baseUrl, shareIndex } of nodes) {
      const share = shares[shareIndex - 1]
      if (!share) throw new Error(`threshold backup: 缺 share_index=${shareIndex} 的分片`)
      await httpPostJson(baseUrl, '/v2/backup', {
        ...gate,
        share: bytesToB64(concat(new Uint8Array([share.x]), share.y)),
        meta: { k, n, share_index: shareIndex, version },
      })
    }
  }

  return {
    buildWeb3Gate,
    buildOidcGate,

    recoverSharesWeb3: ({ gate, eph, ...quorum }: Quorum & { gate: WalletGate; eph: KeyPair }) =>
      recover(quorum, { web3: gate }, eph),
    recoverSharesOidc: ({ gate, eph, ...quorum }: Quorum & { gate: OidcGate; eph: KeyPair }) =>
      recover(quorum, { oidc: gate }, eph),

    async recoverWeb3({ signer, ...quorum }: Quorum & { signer: WalletSigner }) {
      const { eph, gate } = await buildWeb3Gate(signer, 'read')
      return recover(quorum, { web3: gate }, eph)
    },
    recoverOidc: ({ input, ...quorum }: Quorum & { input: OidcGateInput }) =>
      recover(quorum, { oidc: buildOidcGate(input) }, input.eph),

    postSharesWeb3: ({ gate, ...shares }: Shares & { gate: WalletGate }) =>
      backup(shares, { web3: gate }),
    postSharesOidc: ({ gate, ...shares }: Shares & { gate: OidcGate }) =>
      backup(shares, { oidc: gate }),

    async backupWeb3({ signer, ...shares }: Shares & { signer: WalletSigner }) {
      const { gate } = await buildWeb3Gate(signer, 'write')
      await backup(shares, { web3: gate })
    },
    backupOidc: ({ input, ...shares }: Shares & { input: OidcGateInput }) =>
      backup(shares, { oidc: buildOidcGate(input) }),
  }
}
