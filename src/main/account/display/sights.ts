import { type ChatMessage, type Conversation, contentOf } from '@quorl/app-core/domains/message'
import { didKey, isValidDid } from '@quorl/app-core/lib'

const GROUP_ID = /^[0-9a-f]{32}$/

/** Whose pictures are in sight. */
export interface Sights {
  /** By the DID's hex, with the reference of a picture where somebody knows one. */
  readonly people: Map<string, string | undefined>
  readonly groups: Set<string>
  /** Those who are known by messages alone: who wrote them, or whose card they bring. */
  readonly authors: Set<string>
}

export const nothingSeen = (): Sights => ({
  people: new Map(),
  groups: new Set(),
  authors: new Set(),
})

export function seePerson({ people }: Sights, did: string, ref?: string): void {
  const key = didKey(did)
  people.set(key, people.get(key) ?? ref)
}

function seeCards({ authors, groups }: Sights, messages: readonly ChatMessage[]): void {
  for (const { undecryptable, text } of messages) {
    if (undecryptable) continue
    const content = contentOf(text)
    if (content.kind === 'invite') {
      const invited = content.card.gid.toLowerCase()
      if (GROUP_ID.test(invited)) groups.add(invited)
    } else if (content.kind === 'contact' && isValidDid(content.card.did)) {
      authors.add(didKey(content.card.did))
    }
  }
}

function seeAuthors({ authors }: Sights, messages: readonly ChatMessage[], isOpen: boolean): void {
  const see = (did: string) => isValidDid(did) && authors.add(didKey(did))
  for (const { system, fromMe, senderDid, reactions } of messages) {
    if (!system && !fromMe && senderDid) see(senderDid)
    if (isOpen && reactions) Object.keys(reactions).forEach(see)
  }
}

const isSame = <T>(a: Iterable<T>, b: Iterable<T>): boolean => {
  const [first, second] = [[...a], [...b]]
  return first.length === second.length && first.every((each, index) => each === second[index])
}

/** Whether a conversation that has changed still shows the same people and groups. */
export function showsSame(before: Conversation, now: Conversation, isOpen: boolean): boolean {
  const [a, b] = [before, now].map((conversation) => {
    const sights = nothingSeen()
    seeConversation(sights, conversation, isOpen)
    return [...sights.people.keys(), ...sights.groups, ...sights.authors]
  })
  return isSame(a, b)
}

/** Of a conversation in the list its last message shows; of one that is open, all that are loaded. */
export function seeConversation(sights: Sights, conversation: Conversation, isOpen: boolean): void {
  const { kind, did, groupId, messages } = conversation
  if (isOpen) seeCards(sights, messages)
  if (kind !== 'group' && kind !== 'privacy') {
    if (did) seePerson(sights, did)
    return
  }
  if (groupId) sights.groups.add(groupId)
  if (kind === 'group') seeAuthors(sights, isOpen ? messages : messages.slice(-1), isOpen)
}
