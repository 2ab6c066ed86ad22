import { avatarsOf, createFormClient } from '../clients/form.ts'
import type { Transport } from '../clients/transport.ts'
import type { BridgeWorld } from '../clients/world.ts'
import type { Capability } from '../contract/records.ts'
import type { ProfilesClient } from './my-profile.ts'

export function createMyProfileClient(
  transport: Transport,
  capability: Capability,
): ProfilesClient {
  const openForm: ProfilesClient['mine'] = createFormClient(
    transport,
    'ERR_PROFILE_TRANSPORT',
    ({ session }, ask) => ({
      session,
      avatars: avatarsOf(ask),
      targets: (input) => ask('targets', { input }),
      saveCardQr: () => ask('saveCardQr'),
    }),
  )

  return {
    capability,
    async mine(input) {
      return capability.available
        ? openForm(input)
        : { ok: false, error: { code: capability.code } }
    },
  }
}

export const exposeProfile = ({ open, given }: BridgeWorld) => ({
  desktopProfiles: createMyProfileClient(open('my-profile'), given('profiles')),
})
