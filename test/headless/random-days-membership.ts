import { createChoices } from './random-days-choices.ts'
import type { Installation } from './random-days-people.ts'

/** Of somebody who came to a group later than the others, or has left it. */
interface Place {
  /** Unknown after an attempt that failed, or was cut off. */
  readonly isIn?: boolean
  isOpen?: boolean
  /** The number of the next text. */
  readonly since: number
  /** The only one who is sure to know of it. */
  readonly by?: Installation
}

/** Whoever is muted by it, but for the owner. */
export const EVERYBODY = 'everybody'

/** Who is in which group, and who may write there. Texts have numbers, by which it tells the time. */
export function createMembership(nextText: () => number) {
  /** By group and DID. Whoever is not here is in it from the beginning. */
  const places = new Map<string, Place>()
  const owners = new Map<string, string>()
  let mutes = createChoices()

  const mutedBy = (groupId: string, whom: string): boolean => {
    const mute = mutes.get(`${groupId} ${whom}`)
    return mute !== undefined && mute.value !== false
  }

  const placeOf = (groupId: string, did: string): Place =>
    places.get(`${groupId} ${did}`) ?? { isIn: true, since: 0 }

  return {
    placeOf,

    isIn: (groupId: string, did: string): boolean => placeOf(groupId, did).isIn ?? true,

    /** Whether nobody can tell. */
    isUnsure: (groupId: string, did: string): boolean => placeOf(groupId, did).isIn === undefined,

    /** Changes reach those who were there all the time, from those who were. */
    isSteady: (groupId: string, ...dids: readonly string[]): boolean =>
      dids.every((did) => !places.has(`${groupId} ${did}`)),

    /** Also while nobody can tell. */
    isMuted: (groupId: string, did: string): boolean =>
      mutedBy(groupId, did) || (owners.get(groupId) !== did && mutedBy(groupId, EVERYBODY)),

    /** Somebody comes to a group, or goes. Of two changes at once, either can be the last. */
    async move(
      groupId: string,
      did: string,
      isIn: boolean,
      change: () => Promise<unknown>,
      by?: Installation,
    ): Promise<void> {
      const key = `${groupId} ${did}`
      const isAlone = !places.get(key)?.isOpen
      const attempt: Place = { isOpen: true, since: nextText() }
      places.set(key, attempt)
      try {
        await change()
        if (isAlone && places.get(key) === attempt) {
          places.set(key, { isIn, since: nextText(), by })
        }
      } finally {
        attempt.isOpen = false
      }
    },

    mute(
      owner: Installation,
      groupId: string,
      whom: string,
      value: boolean,
      change: () => Promise<unknown>,
    ): Promise<void> {
      owners.set(groupId, owner.did)
      return mutes.set(owner, `${groupId} ${whom}`, value, change)
    },

    /** In a chat of two. What the other changes there may be lost from then on. */
    block(
      who: Installation,
      chat: string,
      whom: string,
      value: boolean,
      change: () => Promise<unknown>,
    ): Promise<void> {
      places.set(`${chat} ${whom}`, { isIn: true, since: 0 })
      return mutes.set(who, `${chat} ${whom}`, value, change)
    },

    /** Where that is known. */
    isBlocked: (chat: string, did: string): boolean =>
      chat.includes(' ') && mutes.get(`${chat} ${did}`)?.value === true,

    /** How the attempts have ended that nobody has seen succeed. Nobody is muted any more. */
    settle(isMember: (groupId: string, did: string) => boolean): void {
      mutes = createChoices()
      for (const [key, { isIn }] of places) {
        const [groupId, did] = key.split(' ')
        if (isIn === undefined) {
          places.set(key, { isIn: isMember(groupId, did), since: nextText() })
        }
      }
    },
  }
}
