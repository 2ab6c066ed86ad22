import { createListeners, messageOf } from '../../lib/index.ts'

export const CALL_REF_LINK_CAPACITY = 64

/** What is known when a push notice names a message. */
interface PushContext {
  readonly decodedKind: 'call' | 'other' | null
  readonly pushedCount: number
  readonly freshInviteMeetingId: string | null
}

/** Which meeting a message belongs to, for notices that name the message alone. */
export function createCallRefLinkModule() {
  /** The one that was linked last stands last. */
  const links = new Map<string, string>()
  const listeners = createListeners<[]>((error) =>
    console.warn('[call-ref] listener failed:', messageOf(error)),
  )
  let account: string | null = null

  const callRefLink = (ref: string): string | null => links.get(ref) ?? null

  function linkCallRef(ref: string, meetingId: string): void {
    if (!ref || !meetingId || links.get(ref) === meetingId) return
    links.delete(ref)
    links.set(ref, meetingId)
    const [oldest] = links.keys()
    if (links.size > CALL_REF_LINK_CAPACITY) links.delete(oldest)
    listeners.emit()
  }

  function clearCallRefLinks(): void {
    if (links.size === 0) return
    links.clear()
    listeners.emit()
  }

  return {
    callRefLink,
    linkCallRef,
    clearCallRefLinks,
    snapshotCallRefLinks: () => new Map(links),
    subscribeCallRefLinks: listeners.add,

    /** Either may be a message's reference or a meeting's id. */
    sameCallRef: (a: string, b: string): boolean =>
      a !== '' && b !== '' && (a === b || links.get(a) === b || links.get(b) === a),

    /** The notice of an invitation may name the text that came right after it. */
    resolvePushedRef(ref: string, context: PushContext): string | null {
      const { decodedKind, pushedCount, freshInviteMeetingId } = context
      const isOfInvite = decodedKind === 'other' && pushedCount === 1 && freshInviteMeetingId
      if (ref && !links.has(ref) && isOfInvite) linkCallRef(ref, freshInviteMeetingId)
      return callRefLink(ref)
    },

    bindCallRefLinkAccount(did: string | null): void {
      if (did === account) return
      account = did
      clearCallRefLinks()
    },
  }
}
