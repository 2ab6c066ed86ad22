/** Which store node holds an account, a conversation, a group or a backup. */
export type { SwarmRoute } from './endpoints.ts'
export { createStoreRoutes, withRouteSelfHeal } from './store-routes.ts'
export {
  type AddressType,
  createSwarmLookup,
  type SwarmLookup,
  type SwarmPorts,
} from './swarm-lookup.ts'
