/*
 * Answers questions about the EVM chains of one environment from a small fixed table: how to name
 * a chain, which one of a session to show, and which one to ask for a signature. The environment
 * is chosen once, when the functions are made, and they hold no state that changes. The order of
 * the table is the order of preference for display and listing.
 */
import { isWalletCreationChain, type WalletCreationChain } from '../../../lib/index.ts'

export type NetworkEnv = 'mainnet' | 'testnet'

interface Chain {
  readonly chainId: number
  readonly payNet: WalletCreationChain
  readonly scanId: string
}

/** The preferred chain first. */
const CHAINS: Readonly<Record<NetworkEnv, readonly Chain[]>> = {
  mainnet: [
    { chainId: 1, payNet: 'ETH', scanId: 'eth' },
    { chainId: 56, payNet: 'BSC', scanId: 'bsc' },
    { chainId: 137, payNet: 'Polygon', scanId: 'polygon' },
  ],
  testnet: [
    { chainId: 11155111, payNet: 'ETH', scanId: 'eth-sepolia' },
    { chainId: 97, payNet: 'BSC', scanId: 'bsc-testnet' },
    { chainId: 80002, payNet: 'Polygon', scanId: 'polygon-amoy' },
  ],
}

/**
 * `payNet` is set exactly when `supported` is true. An unsupported chain keeps its id, whereas a
 * missing id gives null for both.
 */
export interface DetectedNetwork {
  readonly supported: boolean
  readonly label: string
  readonly payNet: WalletCreationChain | null
  readonly chainId: number | null
}

/**
 * CAIP-2 form, in which `eip155` is the namespace of EVM chains: 56 becomes `eip155:56`.
 */
const toCaip2 = (chainId: number) => `eip155:${chainId}`

export type WalletNetworks = ReturnType<typeof createWalletNetworks>

/** The chains that wallets sign in with. Others have a name at best. */
export function createWalletNetworks(
  env: NetworkEnv,
  labels: Readonly<Record<WalletCreationChain, string>>,
  displayNames: Readonly<Record<number, string>>,
  t: (text: string) => string,
) {
  const chains = CHAINS[env]
  const CHAIN_PREFERENCE = chains.map(({ chainId }) => chainId)

  function detectNetwork(chainId?: number | null): DetectedNetwork {
    // Zero counts as missing too, like null and undefined.
    if (!chainId) {
      return { supported: false, label: t('未知网络'), payNet: null, chainId: null }
    }
    // The lookup stays within the environment: 56 is BSC on the mainnet, but on the testnet it is
    // unsupported and shown as "Chain 56" unless a display name is given.
    const payNet = chains.find((chain) => chain.chainId === chainId)?.payNet
    if (payNet) return { supported: true, label: labels[payNet], payNet, chainId }
    const label = displayNames[chainId] ?? `Chain ${chainId}`
    return { supported: false, label, payNet: null, chainId }
  }

  return {
    CHAIN_PREFERENCE,
    PAYABLE_EVM_CAIP2: CHAIN_PREFERENCE.map(toCaip2),
    SUPPORTED_EVM_CHAINS: Object.fromEntries(
      chains.map(({ chainId, payNet }) => [chainId, { payNet, label: labels[payNet] }]),
    ),

    walletCreationChain: (payNet: unknown): WalletCreationChain | undefined =>
      isWalletCreationChain(payNet) ? payNet : undefined,

    // The same `payNet` leads to different ids by environment: ETH gives `eth` on the mainnet and
    // `eth-sepolia` on the testnet.
    scanChainId: (payNet: string): string =>
      chains.find((chain) => chain.payNet === payNet)?.scanId ?? '',

    /** Where a signature is asked for. Wallets refuse a chain that they did not grant. */
    signRouteChain: ([first]: readonly number[] = []): string =>
      toCaip2(Number.isFinite(first) && first > 0 ? first : 1),

    detectNetwork,

    /** The one of a session's chains to show: a preferred one, else rather not the default. */
    resolveNetwork: (chainIds: readonly number[] = []): DetectedNetwork =>
      detectNetwork(
        CHAIN_PREFERENCE.find((id) => chainIds.includes(id)) ??
          chainIds.find((id) => id !== 1) ??
          chainIds[0],
      ),

    // The result follows the table, not the session: on the mainnet, [137, 1] lists ETH before
    // Polygon. Chains outside the table are left out, and without an address the list is empty.
    listSessionNetworks: (evmChains: readonly number[], { evmAddress }: { evmAddress?: string }) =>
      evmAddress
        ? chains
            .filter(({ chainId }) => evmChains.includes(chainId))
            .map(({ chainId, payNet }) => ({
              payNet,
              label: labels[payNet],
              family: 'evm' as const,
              address: evmAddress,
              chainId,
            }))
        : [],
  }
}
