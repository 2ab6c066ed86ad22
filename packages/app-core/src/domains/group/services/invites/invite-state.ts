import type { InviteExpiryState } from '../../../../gateways/index.ts'
import { canonicalDid, createListeners, messageOf } from '../../../../lib/index.ts'

/** Milliseconds, or 0 for no end. Undefined where nobody here knows it. */
export const effectiveInviteExpiry = ({
  found,
  expiry,
  originalExpiry,
}: Pick<InviteExpiryState, 'found' | 'expiry' | 'originalExpiry'>): number | undefined =>
  found ? expiry : originalExpiry

const keyOf = (did: string, groupId: string): string => `${did && canonicalDid(did)}|${groupId}`

/** An invite is older by its version, and within one by the changes of its end. */
const isOlder = (a: InviteExpiryState, b: InviteExpiryState): boolean =>
  a.ver < b.ver || (a.ver === b.ver && BigInt(a.revision) < BigInt(b.revision))

const isSame = (a: InviteExpiryState, b: InviteExpiryState): boolean =>
  a.ver === b.ver &&
  a.found === b.found &&
  a.expiry === b.expiry &&
  BigInt(a.revision) === BigInt(b.revision) &&
  a.originalExpiry === b.originalExpiry

export type GroupInviteState = ReturnType<typeof createGroupInviteState>

/** The newest that is known of each group's invite, so that all views of it show the same. */
export function createGroupInviteState() {
  const states = new Map<string, InviteExpiryState>()
  const listeners = createListeners<[]>((error) =>
    console.warn('[group-invite] listener failed:', messageOf(error)),
  )

  return {
    subscribe: listeners.add,

    getGroupInviteExpiry(did: string, groupId: string, ver: number): InviteExpiryState | undefined {
      const state = states.get(keyOf(did, groupId))
      return state?.ver === ver ? state : undefined
    },

    /** An older state than the known one changes nothing. */
    setGroupInviteExpiry(did: string, groupId: string, state: InviteExpiryState): void {
      if (!did || !groupId || state.ver <= 0) return
      const key = keyOf(did, groupId)
      const known = states.get(key)
      if (known && isOlder(state, known)) return
      const issued = known?.ver === state.ver ? known.originalExpiry : undefined
      const next = { ...state, originalExpiry: state.originalExpiry ?? issued }
      if (known && isSame(known, next)) return
      states.set(key, next)
      listeners.emit()
    },

    /** With a version, only if it is that one. */
    clearGroupInviteExpiry(did: string, groupId: string, expectedVer?: number): void {
      const key = keyOf(did, groupId)
      if (expectedVer !== undefined && states.get(key)?.ver !== expectedVer) return
      if (states.delete(key)) listeners.emit()
    },
  }
}
