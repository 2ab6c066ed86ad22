import type { BridgeWorld } from '../clients/world.ts'
import { createExternalLoginClient } from './external-login-client.ts'
import { createPairLoginClient } from './pair-login-client.ts'

export { createExternalLoginClient, createPairLoginClient }

export const externalChannels = ({ given }: BridgeWorld) =>
  ({
    google: { available: true },
    wallet: { available: true },
    apple: given('apple-login'),
  }) as const

/** The page finds nothing of a way to sign in that this program does not have. */
export const exposeLogin = (world: BridgeWorld) => ({
  desktopPairLogin: createPairLoginClient(world.open('pair-login'), world.given('pair-login')),
  ...(world.has('external-login') && {
    desktopExternalLogin: createExternalLoginClient(
      world.open('external-login'),
      externalChannels(world),
    ),
  }),
})
