/*
 * Joins the name gateway, the profile gateway and the avatar cache into one profile object for a
 * single account and puts it into the account's data. Reading what is stored locally starts during
 * creation, without being awaited. Asking the server is a separate step, which the caller takes
 * through `catchUp`, and `stop` unloads the profile again.
 */
import { createProfileService } from '@quorl/app-core/domains/identity/profile'
import { createNameGateway, createProfileGateway } from '@quorl/app-core/gateways'
import { didKey } from '@quorl/app-core/lib'
import type { AccountPart, PartPorts } from '../pipeline/index.ts'
import { createDesktopMyProfile } from './desktop-my-profile.ts'

/** Keeps the accounts' own pictures, so that they show without a network. */
export interface OwnAvatarCache {
  rememberOwnAvatar(did: string, ref: string): Promise<void>
  forgetLastOwnAvatar(did: string): Promise<void>
  removeOwnAvatarCache(did: string): Promise<void>
}

export type AccountProfile = ReturnType<typeof createAccountProfile>

/** How the account shows itself to others: read at once, and brought up to date with its messages. */
export function createAccountProfile(
  { data, services }: Pick<PartPorts, 'data' | 'services'>,
  avatars: OwnAvatarCache,
) {
  const { accountDid } = data
  const { accounts, config, device, preferences } = services
  const { clock, json, store } = services.services
  const names = createNameGateway({
    ...clock,
    ...json,
    baseUrl: config.nameBaseUrl,
    /** The name goes to whoever signs for it. */
    async loadDeviceSession() {
      // Compared anew at each load: where the device session belongs to another account, the
      // gateway gets null instead of a session that would sign for the wrong one.
      const session = await device.loadDeviceSession()
      return session && didKey(session.did) === didKey(accountDid) ? session : null
    },
  })
  const myProfile = createDesktopMyProfile(
    accountDid,
    {
      ...createProfileService({ ...names, ...createProfileGateway(store) }),
      AsyncStorage: {
        getItem: preferences.getString,
        setItem: preferences.setString,
        removeItem: preferences.remove,
      },
      loadAvatar: async () => ({
        clearOwnAvatarDisplay: (did, removeFiles) =>
          removeFiles ? avatars.removeOwnAvatarCache(did) : avatars.forgetLastOwnAvatar(did),
      }),
      loadAvatarCache: async () => avatars,
      serverTimeNow: clock.serverTimeNow,
    },
    accounts.context,
    () => data.display,
  )
  data.install({ myProfile })
  // A failed read is only logged here. The profile remembers it, so `read` throws and the next
  // `catchUp` loads again before it asks the server.
  myProfile
    .loadMyProfileForDid(accountDid)
    .catch(() => console.warn('[desktop-profile] local_load_failed', { code: 'ERR_PROFILE_LOAD' }))

  return {
    myProfile,
    catchUp: myProfile.refresh,
    // The empty DID unloads: whatever still waits then fails with ERR_STALE_SESSION.
    stop: () => void myProfile.loadMyProfileForDid(''),
  } satisfies AccountPart & Record<string, unknown>
}
