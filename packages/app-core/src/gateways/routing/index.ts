/** Which store node holds an account, a conversation, a group or a backup. */
export { createStoreRoutes, withRouteSelfHeal } from './store-routes.ts'
export {
  createSwarmLookup,
  type SwarmLookup,
  type SwarmPorts,
} from './swarm-lookup.ts'
