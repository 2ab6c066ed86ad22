/*
 * Opens the user's own profile as a flow and adds operations for avatars, targets and the card's
 * QR code. All of them are sent through the same flow's `ask`, so they belong to the handle that
 * `mine` opened.
 */
import type { MyProfileCommand, MyProfileData, ProfilesClient } from '../my-profile.ts'
import type { Capability } from '../records.ts'
import { createHandleClient } from './handle.ts'
import type { Transport } from './transport.ts'

export function createMyProfileClient(
  transport: Transport,
  capability: Capability,
): ProfilesClient {
  const openHandle = createHandleClient(transport, 'ERR_PROFILE_TRANSPORT')

  return {
    capability,
    async mine({ session }) {
      // Without the capability nothing is sent, and the caller gets the capability's code as an
      // ordinary failed result.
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
          // The input travels nested under `input`, as with `execute`, while `release` sends its
          // `grant` as a field of the request itself.
          targets: (input) => ask('targets', { input }),
          saveCardQr: () => ask('saveCardQr'),
        },
      }
    },
  }
}
