/*
 * Recovers a key from shares held by several nodes, and hands out such shares for backup. Both
 * directions send a gate, made from a wallet signature or from an OIDC login, which the public
 * methods wrap under `web3` or `oidc` before calling the shared `recover` or `backup`. Recovery
 * asks nodes one after another until k different shares have arrived, and combines them. If the
 * caller can test the key and it fails, the remaining nodes are asked and combinations without one
 * of the shares are tried.
 */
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

interface RecoveryQuorum extends Quorum {
  /** Whether this is the key. One damaged share makes another one, and can be done without. */
  opens?(wrapKey: Uint8Array): boolean
}

interface Shares {
  readonly nodes: readonly ThresholdNode[]
  readonly shares: readonly ShamirShare[]
  readonly meta: ThresholdMeta
}

type Gate = { web3: WalletGate } | { oidc: OidcGate }

/** How long the nodes have that are asked only because the key of the first ones opens nothing. */
const SPARE_MS = 5_000

/** The first of each number. */
const distinct = (shares: readonly ShamirShare[]): ShamirShare[] =>
  shares.filter(({ x }, index) => shares.findIndex((share) => share.x === x) === index)

export type ThresholdClient = ReturnType<typeof createThresholdClient>

/** The network that keeps the key of each account's backup in shares. */
export function createThresholdClient({ httpPostJson }: Pick<JsonClient, 'httpPostJson'>) {
  async function recoverShare(
    node: ThresholdNode,
    gate: Gate,
    eph: KeyPair,
    timeoutMs?: number,
  ): Promise<ShamirShare | undefined> {
    // A failed request and a share that cannot be opened both end as undefined, so one bad node
    // does not stop the recovery.
    try {
      const reply = asRecord(await httpPostJson(node.baseUrl, '/v2/recover', gate, { timeoutMs }))
      const sealed = asText(reply.enc_share)
      return sealed ? openThresholdShare(b64ToBytes(sealed), eph) : undefined
    } catch (error) {
      console.warn('[threshold] 节点', node.baseUrl, 'recover 失败:', messageOf(error))
    }
  }

  /** Asks each node once at most: it takes a wallet's signature only once. */
  async function recover(
    { nodes, k, opens = () => true }: RecoveryQuorum,
    gate: Gate,
    eph: KeyPair,
  ): Promise<Uint8Array> {
    const shares: ShamirShare[] = []

    async function ask(node: ThresholdNode, timeoutMs?: number): Promise<void> {
      const share = await recoverShare(node, gate, eph, timeoutMs)
      if (!share) return
      // A repeated number is reported but still stored below. `distinct` passes over it at first,
      // yet it can take the place of an earlier share with that number that proves damaged.
      if (share.x === 0 || shares.some(({ x }) => x === share.x)) {
        const repeated = `返回了重复的分片序号 x=${share.x},跳过`
        console.warn('[threshold] 节点', node.baseUrl, repeated)
      }
      // The key is the polynomial's value at 0: a share with x = 0 would decide it alone.
      if (share.x !== 0) shares.push(share)
    }

    let asked = 0
    // Stops at k different numbers: with k = 2 and shares numbered 1, 1, 2, three nodes are asked.
    // `asked` then marks where the spare nodes begin.
    while (asked < nodes.length && distinct(shares).length < k) await ask(nodes[asked++])
    const enough = distinct(shares)
    if (enough.length < k) {
      throw new Error(
        `threshold recover: 仅取回 ${enough.length}/${k} 片互异分片,无法重组 wrap_key`,
      )
    }
    const wrapKey = shamirCombine(enough)
    // Without a test from the caller the default accepts any key, and the spare nodes are never
    // asked.
    if (opens(wrapKey)) return wrapKey

    // One deadline for all spare nodes together: if the first takes 3 seconds, the next has 2
    // left. Once it has passed, the rest are skipped.
    const end = performance.now() + SPARE_MS
    for (const node of nodes.slice(asked)) {
      const left = end - performance.now()
      if (left > 0) await ask(node, left)
    }
    // Leaves out one share at a time, by identity and not by number, so another share with the
    // same number stays available. With shares 2 (damaged), 1, 3 and k = 2, the first round
    // combines 1 and 3.
    for (const damaged of shares) {
      const others = distinct(shares.filter((share) => share !== damaged)).slice(0, k)
      const other = others.length < k ? undefined : shamirCombine(others)
      if (other && opens(other)) return other
      other?.fill(0)
    }
    // Reached when no combination passed the test. The first key is still returned, so a result
    // alone does not mean that `opens` accepted it.
    return wrapKey
  }

  async function backup({ nodes, shares, meta }: Shares, gate: Gate): Promise<void> {
    const { k, n, version = 'v2' } = meta
    for (const { baseUrl, shareIndex } of nodes) {
      // shareIndex counts from 1, and it is the place in `shares`, not a share's own x, that
      // decides which node gets it.
      const share = shares[shareIndex - 1]
      if (!share) throw new Error(`threshold backup: 缺 share_index=${shareIndex} 的分片`)
      // Each request is awaited before the next, so a failure stops the backup while earlier nodes
      // have already been sent their shares. A share travels as its x in one byte, followed by y.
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

    recoverSharesWeb3: ({
      gate,
      eph,
      ...quorum
    }: RecoveryQuorum & { gate: WalletGate; eph: KeyPair }) => recover(quorum, { web3: gate }, eph),
    recoverSharesOidc: ({
      gate,
      eph,
      ...quorum
    }: RecoveryQuorum & { gate: OidcGate; eph: KeyPair }) => recover(quorum, { oidc: gate }, eph),

    // The wallet signs once, and this one gate serves every node that is asked.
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
