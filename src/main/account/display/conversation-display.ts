import type { AppCore } from '@quorl/app-core/api'
import type { ContactService, ContactsStore } from '@quorl/app-core/domains/conversation'
import { createPeerProfiles } from '@quorl/app-core/domains/conversation/display'
import type { Conversation } from '@quorl/app-core/domains/message'
import {
  type AvatarFiles,
  avatarTargetKey,
  createAvatarDisplayCache,
} from '@quorl/app-core/domains/message/avatars'
import { createListeners, didKey, messageOf, personName, shortDid } from '@quorl/app-core/lib'
import { createAvatarDisplayDao } from '@quorl/persistence/dao'
import { builtinAvatarIdFor } from '@quorl/ui-shared/assets/avatars'
import {
  builtinAvatarRef,
  builtinAvatarUrl,
  isDesktopAvatarRef,
  shownAvatarUrl,
} from '../avatars/index.ts'
import {
  type ConversationData,
  type ConversationDisplay,
  conversationName,
  listedConversationPref,
  oncePerTurn,
  type SystemEvents,
} from '../data/index.ts'
import type { DesktopMyProfile } from '../profile/index.ts'
import { nothingSeen, type Sights, seeConversation, seePerson, showsSame } from './sights.ts'

export interface ConversationDisplayPorts {
  readonly core: AppCore
  readonly data: ConversationData
  readonly contacts: Pick<
    ContactsStore,
    'getContact' | 'getContacts' | 'resolvePeerCard' | 'subscribe' | 'takeCards'
  >
  readonly service: Pick<ContactService, 'fetchPeerCardsMany'>
  readonly files: AvatarFiles
  readonly myProfile: Pick<DesktopMyProfile, 'profileSnapshot' | 'subscribeProfile'>
  readonly systemLifecycle: SystemEvents
}

type Kind = 'user' | 'group'

type Look = ReturnType<ConversationDisplay['project']>

interface Watch {
  readonly ref: string
  release(): void
}

/** Everybody has a picture: of those who chose none it is the one that their DID picks. */
const defaultRef = (key: string) => builtinAvatarRef(builtinAvatarIdFor(`did:vq:${key}`))

/** Which names and pictures an account sees. It fetches those that are in sight, and keeps them. */
export function createConversationDisplay(ports: ConversationDisplayPorts) {
  const { core, data, contacts, files, myProfile, systemLifecycle } = ports
  const { messages } = core
  const { prefs, database, serverTimeNow } = data
  const account = didKey(data.accountDid)
  const rows = createAvatarDisplayDao(database)
  const listeners = createListeners<[]>((error) =>
    console.warn('[desktop-display] listener_failed', { message: messageOf(error) }),
  )
  const profiles = createPeerProfiles({
    ...contacts,
    fetchPeerCardsMany: ports.service.fetchPeerCardsMany,
    takeCards(cards) {
      if (!isClosed) contacts.takeCards(cards)
    },
    serverTimeNow,
  })
  const cache = createAvatarDisplayCache(files)
  const watches = new Map<string, Watch>()
  /** How often each conversation is open. */
  const openThreads = new Map<string, number>()
  const peerSets = new Set<ReadonlyMap<string, string | undefined>>()
  let forwardPickers = 0
  let isClosed = false
  let hasNews = false
  /** Until something new is known of anybody: the list asks for all of them at each change. */
  let looks = new WeakMap<Conversation, Look>()
  /** Whose pictures were in sight, when nothing has to be looked for again but new conversations. */
  let seen: readonly Conversation[] | undefined

  const shownRef = (kind: Kind, id: string) => cache.displayedRef(avatarTargetKey({ kind, id }))
  const publishedRef = (key: string) =>
    shownRef('user', key) ?? (key === account ? defaultRef(key) : null)

  /** Undefined where nobody knows one, and empty for the own account if it has none. */
  function knownRef(key: string, hint?: string): string | undefined {
    if (key === account) {
      const { avatarRef, version } = myProfile.profileSnapshot()
      if (avatarRef && isDesktopAvatarRef(avatarRef)) return avatarRef
      return version === undefined ? undefined : ''
    }
    const refs = [profiles.getPeerCard(key)?.avatarRef, hint, contacts.getContact(key)?.avatarRef]
    return refs.find((ref) => ref && isDesktopAvatarRef(ref))
  }

  function look(): Sights {
    const sights = nothingSeen()
    if (forwardPickers > 0) {
      for (const { did, state } of contacts.getContacts()) {
        if (state !== 'blocked') seePerson(sights, did)
      }
    }
    for (const peers of peerSets) for (const [did, ref] of peers) seePerson(sights, did, ref)
    seePerson(sights, account)
    const owner = messages.ownerDid()
    for (const conversation of messages.snapshot()) {
      if (!listedConversationPref(conversation, owner, data)) continue
      seeConversation(sights, conversation, openThreads.has(conversation.id))
    }
    for (const author of sights.authors) seePerson(sights, author)
    return sights
  }

  function noteNews(): void {
    hasNews = true
    looks = new WeakMap()
  }

  function watch(kind: Kind, id: string, ref: string, token: object): void {
    const key = avatarTargetKey({ kind, id })
    const before = watches.get(key)
    if (before?.ref === ref) return
    before?.release()
    watches.delete(key)
    const release = cache.watch({ kind, id }, ref, token)
    if (release) watches.set(key, { ref, release })
    if (kind === 'group') noteNews() // it is shown only while it is watched
  }

  /** A text in a chat brings nobody new into sight, most of the time. */
  function isAsSeen(now: readonly Conversation[]): boolean {
    const before = seen
    if (before?.length !== now.length) return false
    const owner = messages.ownerDid()
    const isListed = (each: Conversation) => !!listedConversationPref(each, owner, data)
    return now.every((conversation, index) => {
      const earlier = before[index]
      if (conversation === earlier) return true
      const isOpen = openThreads.has(conversation.id)
      return (
        isListed(conversation) === isListed(earlier) && showsSame(earlier, conversation, isOpen)
      )
    })
  }

  function refresh(): void {
    const token = cache.contextToken()
    if (isClosed || !token || !messages.isLoaded()) return
    const conversations = messages.snapshot()
    const isSeen = isAsSeen(conversations)
    seen = conversations
    if (isSeen) return
    const { people, groups, authors } = look()
    void profiles.warmPeerCards([...authors])
    const inSight = new Set<string>()
    for (const [id, hint] of people) {
      const ref = knownRef(id, hint) ?? shownRef('user', id)
      watch('user', id, ref || defaultRef(id), token)
      inSight.add(avatarTargetKey({ kind: 'user', id }))
    }
    for (const id of groups) {
      const ref = data.groupAvatarRef?.(id) ?? shownRef('group', id)
      if (!ref || !isDesktopAvatarRef(ref)) continue
      watch('group', id, ref, token)
      inSight.add(avatarTargetKey({ kind: 'group', id }))
    }
    for (const [key, { release }] of watches) {
      if (inSight.has(key)) continue
      noteNews()
      watches.delete(key)
      release()
    }
  }

  const follow = oncePerTurn(() => {
    refresh()
    if (!hasNews) return
    hasNews = false
    listeners.emit()
  })

  function lookAgain(): void {
    seen = undefined
    follow()
  }

  function tell(): void {
    noteNews()
    lookAgain()
  }

  const releases = [
    messages.subscribe(follow),
    prefs.subscribeConvPrefs(lookAgain),
    data.subscribeStatus(tell), // whoever could not be asked for may be now
    contacts.subscribe(tell),
    myProfile.subscribeProfile(tell),
    profiles.subscribe(tell),
    cache.subscribe(tell),
    systemLifecycle.onEvent((event) => {
      const isBack = event.type === 'resume' || (event.type === 'network' && event.onlineHint)
      if (isBack) cache.retryVisible()
    }),
  ]

  function reset(): void {
    for (const { release } of watches.values()) release()
    watches.clear()
    cache.reset()
  }

  /** What is given back ends it once, however often it is called. */
  function looking(end: () => void): () => void {
    let isLooking = true
    lookAgain()
    return () => {
      if (!isLooking) return
      isLooking = false
      end()
      lookAgain()
    }
  }

  function peerName(did: string, fallback = shortDid(did)): string {
    if (isClosed) return fallback
    if (didKey(did) === account) return personName(myProfile.profileSnapshot(), fallback)
    return profiles.personDisplayName(did, fallback)
  }

  function peerAvatarUrl(did: string): string | undefined {
    if (isClosed || !cache.contextToken()) return
    const key = didKey(did)
    const ref = publishedRef(key)
    return ref
      ? shownAvatarUrl(account, 'user', key, ref)
      : builtinAvatarUrl(account, builtinAvatarIdFor(`did:vq:${key}`))
  }

  function groupAvatarUrl(id: string): string | undefined {
    const ref =
      isClosed || !watches.has(avatarTargetKey({ kind: 'group', id }))
        ? null
        : shownRef('group', id)
    return ref ? shownAvatarUrl(account, 'group', id, ref) : undefined
  }

  function lookOf(conversation: Conversation): Look {
    const { kind, did, groupId, name } = conversation
    const given = conversationName(conversation)
    if (isClosed) return { name: given }
    if (kind === 'group' || kind === 'privacy') {
      return { name: given, avatarUrl: groupId && groupAvatarUrl(groupId) }
    }
    return { name: peerName(did, name?.trim() || undefined), avatarUrl: peerAvatarUrl(did) }
  }

  const display: ConversationDisplay = {
    subscribe: listeners.add,
    reset,

    async load(ownerDid, db) {
      await cache.load(ownerDid, {
        load: () => rows.loadAvatarDisplays(db),
        save: (row, isValid) => rows.saveAvatarDisplay(db, row, () => !isClosed && isValid()),
        usesRef: (ref) => rows.avatarDisplayUsesRef(db, ref),
      })
      lookAgain()
    },

    project(conversation) {
      const look = looks.get(conversation) ?? lookOf(conversation)
      looks.set(conversation, look)
      return look
    },

    peerName,
    peerAvatarUrl,
    groupAvatarUrl,
    accountAvatarUrl: () => peerAvatarUrl(account),
    peerCard: profiles.getPeerCard,

    warmPeerCards(dids) {
      if (!isClosed) void profiles.warmPeerCards(dids)
    },
    refreshPeer(did) {
      if (!isClosed && didKey(did) !== account) void profiles.ensureFresh(did)
    },

    watchThreadAvatars(conversationId) {
      openThreads.set(conversationId, (openThreads.get(conversationId) ?? 0) + 1)
      return looking(() => {
        const others = (openThreads.get(conversationId) ?? 1) - 1
        if (others > 0) openThreads.set(conversationId, others)
        else openThreads.delete(conversationId)
      })
    },

    watchForwardContacts() {
      forwardPickers++
      const isShown = contacts.getContacts().filter(({ state }) => state !== 'blocked')
      void profiles.warmPeerCards(isShown.map(({ did }) => did))
      return looking(() => {
        forwardPickers--
      })
    },

    watchPeerAvatars(peers) {
      const set = new Map(peers)
      peerSets.add(set)
      return looking(() => peerSets.delete(set))
    },

    refreshGroupAvatars: tell,

    resource(kind, id, ref) {
      const isWatched = kind === 'user' || watches.has(avatarTargetKey({ kind, id }))
      const shown = kind === 'user' ? publishedRef(id) : shownRef(kind, id)
      if (isClosed || !isWatched || shown !== ref) return null
      return ref.startsWith('avatar/') ? cache.displayedUri(avatarTargetKey({ kind, id })) : ref
    },
  }

  return {
    ...display,

    close(): void {
      if (isClosed) return
      isClosed = true
      looks = new WeakMap()
      for (const release of releases) release()
      reset()
      listeners.clear()
    },
  }
}
