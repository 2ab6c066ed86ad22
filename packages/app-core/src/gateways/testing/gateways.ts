/*
 * Builds the store-backed gateways over one shared set of ports and spreads their operations into
 * a single flat object. Since the spreads share one namespace, an operation with the same name in
 * a later gateway would replace the earlier one. Only the stranger gateway needs more than the
 * store ports, so its extra ones are added here.
 */
import { createBlockGateway } from '../blocks.ts'
import { createConvPrefGateway } from '../conversation-prefs.ts'
import { createGroupGateway, createPrivacyGroupGateway } from '../groups/index.ts'
import { createPresenceGateway } from '../presence.ts'
import { createPrivacyGateway } from '../privacy.ts'
import { createProfileGateway } from '../profiles.ts'
import { createPushGateway } from '../push.ts'
import { createRelationGateway } from '../relations.ts'
import { createSettingsGateway } from '../settings.ts'
import type { StorePorts } from '../store/index.ts'
import { createStrangerGateway, type StrangerPorts } from '../strangers.ts'

/** Every gateway that keeps records at the stores, as one record of operations. */
export const gatewaysOver = (
  store: StorePorts,
  invalidateSwarmCache: StrangerPorts['invalidateSwarmCache'] = async () => {},
) => ({
  ...createBlockGateway(store),
  ...createConvPrefGateway(store),
  ...createGroupGateway(store),
  ...createPresenceGateway(store),
  ...createPrivacyGateway(store),
  ...createPrivacyGroupGateway(store),
  ...createProfileGateway(store),
  ...createPushGateway(store),
  ...createRelationGateway(store),
  ...createSettingsGateway(store),
  ...createStrangerGateway({
    ...store,
    invalidateSwarmCache,
    // Runs the step directly, so its result or its failure reaches the gateway unchanged.
    timed: (_, step) => step(),
    timedSync: (_, step) => step(),
  }),
})

export type Gateways = ReturnType<typeof gatewaysOver>
