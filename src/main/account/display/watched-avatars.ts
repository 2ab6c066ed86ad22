import type { MessageApi } from '@quorl/app-core/api'
import type { ContactsStore } from '@quorl/app-core/domains/conversation'
import type { Conversation } from '@quorl/app-core/domains/message'
import {
  type AvatarDisplayCache,
  type AvatarTarget,
  avatarTargetKey,
} from '@quorl/app-core/domains/message/avatars'
import { type ConversationData, listedConversationPref } from '../data/index.ts'
import { nothingSeen, type Sights, seeConversation, seePerson, showsSame } from './sights.ts'

export interface WatchedAvatarsPorts {
  /** Of the account itself. */
  readonly account: string
  readonly messages: MessageApi
  readonly data: Pick<ConversationData, 'prefs' | 'deviceId'>
  readonly contacts: Pick<ContactsStore, 'getContacts'>
  readonly cache: Pick<AvatarDisplayCache, 'contextToken' | 'watch'>
  /** The picture that they should have; nothing where none has to be kept for them. */
  refOf(target: AvatarTarget, hint?: string): string | undefined
  warmPeerCards(dids: readonly string[]): unknown
  /** Others are in sight: `refresh` is due. */
  onLook(): void
  /** A group is shown, or no longer. */
  onGroupChange(): void
}

interface Watch {
  readonly target: AvatarTarget
  readonly ref: string
  release(): void
}

/** Keeps the pictures of those who are in sight, and lets go of the others. */
export function createWatchedAvatars(ports: WatchedAvatarsPorts) {
  const { account, messages, data, contacts, cache, refOf, warmPeerCards, onGroupChange } = ports
  const watches = new Map<string, Watch>()
  /** How often each conversation is open. */
  const openThreads = new Map<string, number>()
  const peerSets = new Set<ReadonlyMap<string, string | undefined>>()
  let forwardPickers = 0
  /** None where all have to be looked at again, and not only those that have changed. */
  let seen: readonly Conversation[] | undefined

  const isListed = (conversation: Conversation) =>
    listedConversationPref(conversation, messages.ownerDid(), data) !== undefined

  const knownPeople = () => contacts.getContacts().filter(({ state }) => state !== 'blocked')

  function look(): Sights {
    const sights = nothingSeen()
    if (forwardPickers > 0) for (const { did } of knownPeople()) seePerson(sights, did)
    for (const peers of peerSets) for (const [did, ref] of peers) seePerson(sights, did, ref)
    seePerson(sights, account)
    for (const conversation of messages.snapshot()) {
      const isOpen = openThreads.has(conversation.id)
      if (isOpen || isListed(conversation)) seeConversation(sights, conversation, isOpen)
    }
    for (const author of sights.authors) seePerson(sights, author)
    return sights
  }

  /** A text in a chat brings nobody new into sight, most of the time. */
  function isAsSeen(now: readonly Conversation[]): boolean {
    const before = seen
    if (before?.length !== now.length) return false
    return now.every((conversation, index) => {
      const earlier = before[index]
      if (conversation === earlier) return true
      const isOpen = openThreads.has(conversation.id)
      return (
        isListed(conversation) === isListed(earlier) && showsSame(earlier, conversation, isOpen)
      )
    })
  }

  function watch(target: AvatarTarget, ref: string, token: object): void {
    const key = avatarTargetKey(target)
    const before = watches.get(key)
    if (before?.ref === ref) return
    before?.release()
    watches.delete(key)
    const release = cache.watch(target, ref, token)
    if (release) watches.set(key, { target, ref, release })
    if (target.kind === 'group') onGroupChange()
  }

  /** What is given back ends the look once, however often it is called. */
  function looking(end: () => void): () => void {
    let isLooking = true
    const change = () => {
      seen = undefined
      ports.onLook()
    }
    change()
    return () => {
      if (!isLooking) return
      isLooking = false
      end()
      change()
    }
  }

  return {
    isWatched: (target: AvatarTarget): boolean => watches.has(avatarTargetKey(target)),

    /** Something is new of those in sight, or of how conversations are kept. */
    lookAgain(): void {
      seen = undefined
    },

    refresh(): void {
      const token = cache.contextToken()
      if (!token || !messages.isLoaded()) return
      const conversations = messages.snapshot()
      const isSame = isAsSeen(conversations)
      seen = conversations
      if (isSame) return
      const { people, groups, authors } = look()
      warmPeerCards([...authors])
      const targets: [AvatarTarget, hint?: string][] = [
        ...[...people].map(([id, hint]): [AvatarTarget, string?] => [{ kind: 'user', id }, hint]),
        ...[...groups].map((id): [AvatarTarget] => [{ kind: 'group', id }]),
      ]
      const inSight = new Set<string>()
      for (const [target, hint] of targets) {
        const ref = refOf(target, hint)
        if (!ref) continue
        watch(target, ref, token)
        inSight.add(avatarTargetKey(target))
      }
      for (const [key, { target, release }] of watches) {
        if (inSight.has(key)) continue
        watches.delete(key)
        release()
        if (target.kind === 'group') onGroupChange()
      }
    },

    reset(): void {
      for (const { release } of watches.values()) release()
      watches.clear()
    },

    watchThreadAvatars(conversationId: string): () => void {
      openThreads.set(conversationId, (openThreads.get(conversationId) ?? 0) + 1)
      return looking(() => {
        const others = (openThreads.get(conversationId) ?? 1) - 1
        if (others > 0) openThreads.set(conversationId, others)
        else openThreads.delete(conversationId)
      })
    },

    watchForwardContacts(): () => void {
      forwardPickers++
      warmPeerCards(knownPeople().map(({ did }) => did))
      return looking(() => {
        forwardPickers--
      })
    },

    watchPeerAvatars(peers: ReadonlyMap<string, string | undefined>): () => void {
      const set = new Map(peers)
      peerSets.add(set)
      return looking(() => peerSets.delete(set))
    },
  }
}
