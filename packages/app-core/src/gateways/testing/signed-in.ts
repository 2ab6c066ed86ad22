import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { bytesToHex } from '../../lib/index.ts'
import { createRelayDiscovery, createRelaySelection, verifyRelayRecord } from '../relays/index.ts'
import { createServiceClient } from '../service-client.ts'
import { did16, type SigningSession } from '../store/index.ts'
import { activateCore } from './core.ts'

const sessionOf = ({ did, signer, grant, device }: PhoneAccount): SigningSession => ({
  did,
  deviceId: device.deviceId,
  signerSk: bytesToHex(signer.secretKey),
  signerPub: bytesToHex(signer.publicKey),
  grant,
})

/** A new account that is at home on this one of a routed network's two stores. */
export function accountAt(net: ServiceNetwork, store: 0 | 1): PhoneAccount {
  const account = net.phone.createAccount()
  return did16(account.did)[0] % 2 === store ? account : accountAt(net, store)
}

/**
 * What the program shares among its gateways, put together as the program does it, for a device of
 * the account. A second call with the same `disk` is that device after a restart.
 */
export function signIn(
  net: ServiceNetwork,
  account = net.phone.createAccount(),
  disk = new Map<string, string>(),
) {
  activateCore(net.services)
  const session = sessionOf(account)
  const loadDeviceSession = async () => session
  const services = createServiceClient({
    kv: {
      get: async (key) => JSON.parse(disk.get(key) ?? 'null'),
      set: async (key, value) => void disk.set(key, JSON.stringify(value)),
      remove: async (key) => void disk.delete(key),
    },
    restUrls: (): Promise<string[]> => selection.getRelayRestUrlsRanked(),
    bumpSync() {},
    loadDeviceSession,
  })
  const { serverTimeNow } = services.clock
  const { getRelays } = createRelayDiscovery({
    config: {
      RELAY_SEED_URL: net.services.relaySeedUrl,
      RELAY_REST_URLS: net.services.relayRestUrls,
      RELAY_WAKU_TCP_MULTIADDRS: [net.services.relayPeer],
      WAKU_CLUSTER_ID: 57_180,
      WAKU_SHARD: 0,
      WAKU_SHARDS: [0],
    },
    cache: {
      getItem: async (key) => disk.get(key) ?? null,
      setItem: async (key, text) => void disk.set(key, text),
    },
    now: serverTimeNow,
    verifyRecord: verifyRelayRecord,
  })
  const selection = createRelaySelection({ ...services.json, getRelays, serverTimeNow })
  return { ...services, ...selection, getRelays, account, session, loadDeviceSession, disk }
}

export type SignedIn = ReturnType<typeof signIn>
