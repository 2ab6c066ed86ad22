import { createWalletNetworks } from '@quorl/app-core/domains/identity/recovery'
import { BUILT_IN_SERVICES } from '@quorl/app-core/lib'
import type { DesktopServices } from '../../../desktop/services/index.ts'

/** How old a provider's token may be for the nodes of the build's own deployment. */
const OIDC_FRESHNESS_SECONDS = 360

const CHAIN_LABELS = { ETH: 'Ethereum', BSC: 'BNB Chain', Polygon: 'Polygon' }

export type RecoveryProfile = ReturnType<typeof desktopRecoveryProfile>

/** What logins need to know of the services. A file that leaves it out may still mean the build's own. */
export function desktopRecoveryProfile(config: DesktopServices) {
  const { thresholdSrvName, thresholdNodes, thresholdMeta, relaySeedUrl } = config
  const own = BUILT_IN_SERVICES
  const isNamed = thresholdSrvName === own.thresholdSrvName
  const isOwn = isNamed || (!thresholdSrvName && relaySeedUrl === own.relaySeedUrl)
  const isOwnThreshold = isNamed || (isOwn && !thresholdNodes)
  const networkEnv = config.networkEnv ?? (isOwn ? 'mainnet' : 'testnet')
  const { PAYABLE_EVM_CAIP2, signRouteChain } = createWalletNetworks(
    networkEnv === 'mainnet' ? 'mainnet' : 'testnet',
    CHAIN_LABELS,
    {},
    (text) => text,
  )
  return {
    wallet: { optionalChains: PAYABLE_EVM_CAIP2, signRouteChain },
    appleAvailable: config.appleAvailable ?? isOwn,
    thresholdNodes: thresholdNodes ?? (isOwn ? own.thresholdNodes : []),
    thresholdMeta: thresholdMeta ?? own.thresholdMeta,
    oidcFreshnessSeconds: isOwnThreshold ? OIDC_FRESHNESS_SECONDS : undefined,
  }
}
