import { base64, didBytes } from '../lib/bytes.ts'
import { numberAt } from '../lib/fields.ts'
import type { PhoneAccount, State } from '../state.ts'

/** What stays as it was is left out. */
export interface Presentation {
  readonly nickname?: string
  readonly username?: string
  /** A picture's bytes, or a reference as it stands in the profile. */
  readonly avatar?: Uint8Array | string
  readonly seen?: 'online' | 'recent' | 'yesterday' | 'weekday' | 'n_days_ago' | 'earlier'
  /** Who learns that: the account's contacts, unless this is set. */
  readonly seenBy?: 'contacts' | 'anyone'
}

interface PresentationPorts {
  readonly state: State
  readonly now: () => number
  /** Gives the key under which others fetch it. */
  storePicture(bytes: Uint8Array): string
}

/** Lets an account present itself, as its user does on the phone. */
export const createPresentations =
  ({ state, now, storePicture }: PresentationPorts) =>
  ({ did }: PhoneAccount, { nickname, username, avatar, seen, seenBy }: Presentation): void => {
    const account = state.accounts.get(did)
    if (!account) throw new Error(`${did} is gone`)
    const avatarUrl = typeof avatar === 'object' ? storePicture(avatar) : avatar
    const version = Math.max(now(), numberAt(account.profile ?? {}, 'version') + 1)
    account.profile = {
      did: base64(didBytes(did)),
      ...account.profile,
      ...(nickname !== undefined && { nickname }),
      ...(avatarUrl !== undefined && { avatarUrl }),
      version: String(version),
    }
    if (username !== undefined) {
      for (const [name, entry] of state.names) if (entry.did === did) state.names.delete(name)
      if (username) state.names.set(username.toLowerCase(), { did, name: username })
    }
    if (seen) account.presence = { coarseSeen: `COARSE_SEEN_${seen.toUpperCase()}` }
    if (seenBy) {
      account.privacy = { ...account.privacy, whoCanSee: `PRIVACY_SCOPE_${seenBy.toUpperCase()}` }
    }
  }
