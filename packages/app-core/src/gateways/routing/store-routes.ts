import { bytesToHex, coreConfig, didHex, hasCode } from '../../lib/index.ts'
import { ServiceError } from '../http/index.ts'
import { pickRoutableEndpoint, storeBaseFrom } from './endpoints.ts'
import type { AddressType, SwarmLookup } from './swarm-lookup.ts'

/** Names the store to call. Without an answer that is the configured one, as it stands. */
export function createStoreRoutes({ swarmLookup }: Pick<SwarmLookup, 'swarmLookup'>) {
  async function resolve(type: AddressType, addressHex: string): Promise<string> {
    try {
      const route = await swarmLookup(type, addressHex, { requireRoutableEndpoint: true })
      const endpoint = pickRoutableEndpoint(route.endpoints)
      return endpoint ? storeBaseFrom(endpoint) : coreConfig().storeSwarm0Url
    } catch (error) {
      const fallback = coreConfig().storeSwarm0Url
      const shown = fallback || '**空 —— 公网无兜底,下游会报「地址未配置」**'
      console.warn(`[swarm] ${type} lookup 失败,回退 swarm0(${shown}):`, reason(error))
      return fallback
    }
  }

  return {
    resolveStoreForDid: (did: string) => resolve('receiver', didHex(did)),
    resolveStoreForSession: (address: Uint8Array) => resolve('session', bytesToHex(address)),
    resolveStoreForBackupIndex: (indexHex: string) => resolve('backup', indexHex),
  }
}

const reason = (error: unknown): string =>
  error instanceof ServiceError ? `${error.code} ${error.message}` : String(error)

const isStaleRoute = (error: unknown): boolean =>
  error instanceof ServiceError && hasCode(error, 'ERR_WRONG_SHARD', 'ERR_NETWORK', 'ERR_TIMEOUT')

/** A store that moved or fell silent is looked up once more, and asked once more. */
export async function withRouteSelfHeal<T>(
  invalidate: () => Promise<void>,
  resolveBase: () => Promise<string>,
  call: (base: string) => Promise<T>,
): Promise<T> {
  try {
    return await call(await resolveBase())
  } catch (error) {
    if (!isStaleRoute(error)) throw error
    console.warn('[swarm] store 端点疑失效,作废路由缓存重解重试:', reason(error))
  }
  await invalidate()
  return call(await resolveBase())
}
