import {
  classifyLightPushFailure,
  createRelayDiscovery,
  createRelaySelection,
  isPermanentLightPushFailure,
  type RelayRecord,
  type ServerClock,
  type ServiceClient,
  verifyRelayRecord,
} from '@quorl/app-core/gateways'
import type { DesktopWakuOptions, WakuTransport } from '@quorl/platform-desktop/waku'
import type { Relays } from '../../desktop/services/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { DesktopStorage } from '../../desktop/storage/index.ts'
import { createSharedConnection, type SharedConnection } from './shared-connection.ts'

const WAKU_CLUSTER_ID = 57_180
const WAKU_SHARD = 0

/**
 * All of these are dialed at once. Any relay can fill the directory with names of its own: beyond
 * such a number the others would never have their turn, and whom they name would be flooded.
 */
const MAX_ADDRESSES = 50
const MAX_ADDRESSES_OF_RELAY = 4
/** Reading one takes more than its length in time. */
const MAX_ADDRESS_LENGTH = 256

const addressesOf = (relays: readonly RelayRecord[]): string[] =>
  relays.flatMap(({ wakuMultiaddrs }) =>
    wakuMultiaddrs
      .filter(({ length }) => length <= MAX_ADDRESS_LENGTH)
      .slice(0, MAX_ADDRESSES_OF_RELAY),
  )

/** How the program reaches its services and relays, and knows their time. */
export interface NetworkPorts {
  readonly clock: ServerClock
  readonly fetch: typeof globalThis.fetch
  createWaku(options: DesktopWakuOptions): WakuTransport
}

/** The relays that serve this installation, and the one connection that all its accounts share. */
export function createRelayNetwork(
  { relaySeedUrl, relayRestUrls, relayPeer }: Relays,
  { preferences, secureStorage }: Pick<DesktopStorage, 'preferences' | 'secureStorage'>,
  { clock: { serverTimeNow }, json: { httpGetJson } }: Pick<ServiceClient, 'clock' | 'json'>,
  createWaku: NetworkPorts['createWaku'],
) {
  const staticPeers = relayPeer === '' ? [] : [relayPeer]
  const directory = createRelayDiscovery({
    config: {
      RELAY_SEED_URL: relaySeedUrl,
      RELAY_REST_URLS: relayRestUrls,
      RELAY_WAKU_TCP_MULTIADDRS: staticPeers,
      WAKU_CLUSTER_ID,
      WAKU_SHARD,
      WAKU_SHARDS: [WAKU_SHARD],
    },
    cache: { getItem: preferences.getString, setItem: preferences.setString },
    now: serverTimeNow,
    verifyRecord: verifyRelayRecord,
  })
  const selection = createRelaySelection({ getRelays, serverTimeNow, httpGetJson })
  const { relaySelector, prewarmRelays, getRelayRestUrlsRanked } = selection
  let connection: SharedConnection | undefined

  /**
   * Where somebody has filled the directory, the true relays may stand last. Those that answer come
   * first, once all have been asked: to wait for each in turn would take minutes.
   */
  async function getRelays(): Promise<readonly RelayRecord[]> {
    const relays = await directory.getRelays()
    if (addressesOf(relays).length > MAX_ADDRESSES) await relaySelector.prewarm(relays)
    return relays
  }

  async function peers() {
    const relays = await getRelays()
    const known = addressesOf(relaySelector.orderByScore(relays)).slice(0, MAX_ADDRESSES)
    const addresses = known.length > 0 ? known : staticPeers
    if (addresses.length === 0) throw new DesktopSessionError('ERR_PAIR_RELAY_UNAVAILABLE')
    return { addresses, preferred: relaySelector.preferredPeerId(relays) }
  }

  /** Made at its first use, and the same one ever after. */
  function shared(): SharedConnection {
    connection ??= createSharedConnection(
      createWaku({
        secureStorage,
        peers,
        mayFailOver: (error) => !isPermanentLightPushFailure(classifyLightPushFailure(error)),
        reportPeerFailure: relaySelector.reportFailure,
      }),
      prewarmRelays,
    )
    return connection
  }

  return {
    directory,
    prewarmRelays,
    accountTransport: () => shared().forAccount(),
    pairTransport: () => shared().forListener(),

    /** The best one first. */
    async restUrls(): Promise<string[]> {
      const urls = await getRelayRestUrlsRanked()
      if (urls.length === 0) throw new DesktopSessionError('ERR_DESKTOP_RELAY_UNAVAILABLE')
      return urls
    },

    close: async (): Promise<void> => connection?.close(),
  }
}
