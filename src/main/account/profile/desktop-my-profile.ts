/*
 * Wraps the shared profile so that changes and answers count only for the load they began in. Each
 * load puts a new object into `current` and its read into `reading`; a change takes the current
 * load, waits for the read, and fails if another load has come in between. Username changes also
 * queue behind each other. `read` puts together what windows show from the profile, the display
 * and the sign-in state, and `subscribe` listens to these sources.
 */
import type { IdentityContext } from '@quorl/app-core/domains/identity/accounts'
import { createMyProfile, type MyProfilePorts } from '@quorl/app-core/domains/identity/profile'
import type { NameOutcome } from '@quorl/app-core/gateways'
import { createSerialQueue, didKey, orAborted, personName, shortDid } from '@quorl/app-core/lib'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { builtinAvatarUrl } from '../avatars/index.ts'
import type { ConversationDisplay, DesktopMyProfile } from '../data/index.ts'
import { UNCANCELLED } from '../owner/index.ts'
import { ownerOf } from './owner-of.ts'

/** One for each time that the account is loaded: work that outlives it finds another in its place. */
interface Load {
  /**
   * Set when the read ends without success. `read` then throws instead of showing an empty
   * profile, and `refresh` tries the load again.
   */
  hasFailed: boolean
}

/** An account's own profile while it is loaded, as windows show and change it. */
export function createDesktopMyProfile(
  accountDid: string,
  deps: MyProfilePorts,
  identityContext: Pick<IdentityContext, 'auth' | 'subscribeAuth'>,
  display: () => Pick<ConversationDisplay, 'accountAvatarUrl' | 'subscribe'> | undefined,
): DesktopMyProfile {
  const account = didKey(accountDid)
  const profile = createMyProfile(deps)
  const inTurn = createSerialQueue()
  let current: Load | undefined
  let reading = Promise.resolve(false)
  let lastSave = reading

  function assertLoaded(): Load {
    if (!current) throw new DesktopSessionError('ERR_STALE_SESSION')
    return current
  }

  function assertCurrent(load: Load): void {
    if (load !== current) throw new DesktopSessionError('ERR_STALE_SESSION')
  }

  /** What has not been read would be lost by a change. */
  async function untilRead(load: Load): Promise<void> {
    // `reading` may belong to a newer load by the time a queued change gets here, so the load is
    // checked before the result counts.
    const isRead = await reading
    assertCurrent(load)
    if (!isRead) throw new DesktopSessionError('ERR_PROFILE_LOAD')
  }

  async function load(): Promise<void> {
    const next: Load = { hasFailed: false }
    // Set before the read starts, so that changes can already wait for it. The outcome goes to
    // `next`, not to `current`: a slow read that fails after a reload must not mark the newer load
    // as failed.
    current = next
    reading = profile.loadMyProfileForDid(account)
    next.hasFailed = !(await reading)
    if (next.hasFailed) throw new DesktopSessionError('ERR_PROFILE_LOAD')
  }

  /** A built-in picture has an address of its own, which holds whatever is displayed. */
  function avatarUrl(): string | undefined {
    const url = display()?.accountAvatarUrl()
    // An address that ends in `/builtin%3Afox` gives the id `fox`. Without an address, or with
    // another ending, `id` stays undefined and the address is passed on as it is.
    const [, id] = /\/builtin%3A([^/]+)$/.exec(url ?? '') ?? []
    return id ? builtinAvatarUrl(account, id) : url
  }

  return {
    profileSnapshot: profile.profileSnapshot,
    subscribeProfile: profile.subscribe,
    profileOf: profile.profileOf,
    hydrateMyProfileFromServer: profile.hydrateMyProfileFromServer,

    async loadMyProfileForDid(did) {
      if (did === '') {
        // Cleared before the wait, so that work under way finds itself stale at once.
        current = undefined
        await profile.loadMyProfileForDid('')
        return
      }
      // The object serves one account for good; another DID is refused rather than loaded.
      if (didKey(did) !== account) throw new DesktopSessionError('ERR_STALE_SESSION')
      await load()
    },

    read() {
      if (assertLoaded().hasFailed) throw new DesktopSessionError('ERR_PROFILE_LOAD')
      const { nickname, username } = profile.profileSnapshot()
      const short = shortDid(account)
      return {
        did: account,
        shortDid: short,
        title: personName({ nickname, username }, short),
        nickname,
        username,
        avatarUrl: avatarUrl(),
        owner: ownerOf(identityContext.auth(), account),
        cardQr: `quorl://did/${account}`,
      }
    },

    subscribe(listener) {
      // The display is looked up when somebody subscribes; until there is one, the profile itself
      // reports changes. The sign-in state is followed too, since `owner` is derived from it.
      const releases = [
        (display() ?? profile).subscribe(listener),
        identityContext.subscribeAuth(listener),
      ]
      return () => {
        for (const release of releases) release()
      }
    },

    async refresh() {
      if (assertLoaded().hasFailed) await load()
      // The reload above takes time, and the account may have been unloaded meanwhile.
      assertLoaded()
      await profile.hydrateMyProfileFromServer(account)
    },

    async setNickname(value) {
      const from = assertLoaded()
      await untilRead(from)
      const save = profile.setMyNickname(value)
      lastSave = save
      if (await save) return
      // It would be gone after a restart, so it must not stay on show.
      if (from === current && save === lastSave) await load().catch(() => {})
      throw new DesktopSessionError('ERR_PROFILE_SAVE_FAILED')
    },

    /** Each change sees what the one before it has made of the name. */
    async setUsername(value, { signal, commit } = UNCANCELLED) {
      // Taken before queueing: a change that waited through a reload fails instead of acting on
      // the new load.
      const from = assertLoaded()
      async function set(): Promise<NameOutcome> {
        await untilRead(from)
        const outcome = await profile.setMyUsername(value, commit)
        assertCurrent(from)
        return outcome
      }
      return inTurn(() => orAborted(signal, set()))
    },

    async setAvatar(ref, { commit } = UNCANCELLED) {
      await untilRead(assertLoaded())
      await profile.setMyAvatarRef(ref, commit)
    },
  }
}
