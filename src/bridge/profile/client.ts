import { createHandleClient } from '../clients/handle.ts'
import type { Transport } from '../clients/transport.ts'
import type { BridgeWorld } from '../clients/world.ts'
import type { Capability } from '../contract/records.ts'
import type { MyProfileCommand, MyProfileData, ProfilesClient } from './my-profile.ts'

export function createMyProfileClient(
  transport: Transport,
  capability: Capability,
): ProfilesClient {
  const openHandle = createHandleClient(transport, 'ERR_PROFILE_TRANSPORT')

  return {
    capability,
    async mine({ session }) {
      if (!capability.available) return { ok: false, error: { code: capability.code } }
      const input = { session }
      const opened = await openHandle<MyProfileData, MyProfileCommand>(session, { input })
      if (!opened.ok) return opened
      const { handle, ask } = opened.value
      return {
        ok: true,
        value: {
          session,
          ...handle,
          avatars: {
            catalog: () => ask('catalog'),
            pick: () => ask('pick'),
            release: (grant) => ask('release', { grant }),
          },
          targets: (input) => ask('targets', { input }),
          saveCardQr: () => ask('saveCardQr'),
        },
      }
    },
  }
}

export const exposeProfile = ({ open, given }: BridgeWorld) => ({
  desktopProfiles: createMyProfileClient(open('my-profile'), given('profiles')),
})
