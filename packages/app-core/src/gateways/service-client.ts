import { createServerClock, type ServerClock } from './clock.ts'
import { createExchange, createJsonClient, createLanes } from './http/index.ts'
import { createStoreRoutes, createSwarmLookup, type SwarmPorts } from './routing/index.ts'
import {
  createStoreCalls,
  createStoreTransport,
  type SigningSession,
  type StorePorts,
} from './store/index.ts'

export interface ServicePorts extends Pick<SwarmPorts, 'kv' | 'restUrls' | 'bumpSync'> {
  /** Null while nobody is signed in. */
  loadDeviceSession(): Promise<SigningSession | null>
  readonly clock?: ServerClock
  readonly fetch?: typeof globalThis.fetch
}

export type ServiceClient = ReturnType<typeof createServiceClient>

/**
 * What all gateways share: one clock, one set of routes and of lanes. The program makes it once and
 * hands `store` to the gateways of the stores, `json` to those of the other services.
 */
export function createServiceClient({ loadDeviceSession, ...ports }: ServicePorts) {
  const { clock = createServerClock() } = ports
  const exchange = createExchange(clock, ports.fetch)
  const { postProto, setServiceErrorObserver } = createStoreTransport(exchange)
  const swarm = createSwarmLookup({ ...ports, ...clock, postProto })
  const store: StorePorts = {
    ...createStoreCalls({ ...clock, postProto, loadDeviceSession }),
    ...createStoreRoutes(swarm),
    postProto,
    serverTimeNow: clock.serverTimeNow,
    inBackgroundLane: createLanes(),
  }
  return { clock, json: createJsonClient(exchange), store, swarm, setServiceErrorObserver }
}
