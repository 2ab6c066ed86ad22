import type { AppCore } from '@quorl/app-core/api'
import type { ContactService, ContactsStore } from '@quorl/app-core/domains/conversation'
import { createPeerProfiles } from '@quorl/app-core/domains/conversation/display'
import type { Conversation } from '@quorl/app-core/domains/message'
import {
  type AvatarTarget,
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
  type DesktopMyProfile,
  oncePerTurn,
  type SystemEvents,
} from '../data/index.ts'
import { createWatchedAvatars } from './watched-avatars.ts'

export interface ConversationDisplayPorts {
  readonly core: AppCore
  readonly data: ConversationData
  readonly contacts: Pick<
    ContactsStore,
    | 'contactsLoadedFor'
    | 'getContact'
    | 'getContacts'
    | 'resolvePeerCard'
    | 'subscribe'
    | 'takeCards'
  >
  readonly service: Pick<ContactService, 'fetchPeerCardsMany'>
  readonly files: Parameters<typeof createAvatarDisplayCache>[0]
  readonly myProfile: Pick<DesktopMyProfile, 'profileSnapshot' | 'subscribeProfile'>
  readonly systemLifecycle: SystemEvents
}

type Look = ReturnType<ConversationDisplay['project']>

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
  let isClosed = false
  let hasNews = false
  /** Until something new is known of anybody: the list asks for all of them at each change. */
  let looks = new WeakMap<Conversation, Look>()

  const shownRef = (target: AvatarTarget) => cache.displayedRef(avatarTargetKey(target))
  const publishedRef = (id: string) =>
    shownRef({ kind: 'user', id }) ?? (id === account ? defaultRef(id) : null)

  /** Undefined where nobody knows one, and empty for the own account if it has none. */
  function knownRef({ kind, id }: AvatarTarget, hint?: string): string | undefined {
    if (kind === 'group') return data.groupAvatarRef?.(id)
    if (id !== account) {
      const refs = [profiles.getPeerCard(id)?.avatarRef, hint, contacts.getContact(id)?.avatarRef]
      return refs.find((ref) => ref && isDesktopAvatarRef(ref))
    }
    const { avatarRef, version } = myProfile.profileSnapshot()
    return avatarRef ?? (version === undefined ? undefined : '')
  }

  const watched = createWatchedAvatars({
    account,
    messages,
    data,
    contacts,
    cache,
    refOf(target, hint) {
      const shown = shownRef(target)
      const ref = knownRef(target, hint) ?? shown
      if (ref && isDesktopAvatarRef(ref)) return ref
      // Whoever has none needs nothing stored for that, unless it takes the place of another.
      return target.kind === 'user' && shown ? defaultRef(target.id) : undefined
    },
    warmPeerCards: profiles.warmPeerCards,
    onLook: () => follow(),
    onGroupChange: noteNews,
  })

  function noteNews(): void {
    hasNews = true
    looks = new WeakMap()
  }

  let newestChat: string | undefined
  const follow = oncePerTurn(() => {
    if (isClosed) return
    watched.refresh()
    const newest = messages.snapshot()[0]?.id
    if (newest !== newestChat) keepNames() // who was known before there was a chat with them is no news
    newestChat = newest
    if (!hasNews) return
    hasNews = false
    listeners.emit()
  })

  function lookAgain(): void {
    watched.lookAgain()
    follow()
  }

  function tell(): void {
    noteNews()
    lookAgain()
  }

  let contactKeys: ReadonlySet<string> = new Set()
  /**
   * For a start without a network: of people who are no contacts, nothing else has the name. What the
   * user has called a contact goes with the contact.
   */
  function keepNames(): void {
    const before = contactKeys
    const singles = contacts.getContacts().filter(({ state }) => state === 'single')
    contactKeys = new Set(singles.map(({ did }) => didKey(did)))
    if (isClosed || !contacts.contactsLoadedFor(account)) return
    for (const { id, did, name = '' } of messages.snapshot()) {
      if (!did || contacts.getContact(did)) continue
      const kept = before.has(didKey(did)) ? '' : name
      const known = personName(profiles.getPeerCard(did) ?? {}, kept)
      if (known !== name) messages.updateRemark(id, known)
    }
  }

  let wasConnected = false
  /** An outage further away than the next router is no news of the system's. */
  function noteConnection(): void {
    const isConnected = data.connection() === 'connected'
    if (isConnected && !wasConnected) {
      cache.retryVisible()
      profiles.forgetMisses()
    }
    wasConnected = isConnected
  }

  const releases = [
    messages.subscribe(follow),
    data.subscribeStatus(noteConnection),
    prefs.subscribeConvPrefs((isWriting) => isWriting || lookAgain()),
    data.subscribeStatus(tell), // whoever could not be asked for may be now
    contacts.subscribe(tell),
    contacts.subscribe(keepNames),
    myProfile.subscribeProfile(tell),
    profiles.subscribe(tell),
    profiles.subscribe(keepNames),
    cache.subscribe(tell),
    systemLifecycle.onEvent((event) => {
      const isBack = event.type === 'resume' || (event.type === 'network' && event.onlineHint)
      if (isBack) cache.retryVisible()
    }),
  ]

  function reset(): void {
    watched.reset()
    cache.reset()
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

  /** Of a group, its picture is known for as long as it is in sight. */
  function groupAvatarUrl(id: string): string | undefined {
    const target = { kind: 'group', id } as const
    const ref = !isClosed && watched.isWatched(target) && shownRef(target)
    return ref ? shownAvatarUrl(account, 'group', id, ref) : undefined
  }

  function lookOf(conversation: Conversation): Look {
    const { kind, did, groupId, name } = conversation
    const given = conversationName(conversation)
    if (isClosed) return { name: given }
    if (kind === 'group' || kind === 'privacy') {
      return { name: given, avatarUrl: groupId && groupAvatarUrl(groupId) }
    }
    // It stands in for a record that is not there or, of somebody who is blocked, holds no name.
    const isNamed =
      contacts.contactsLoadedFor(account) && contacts.getContact(did)?.state === 'single'
    const fallback = isNamed ? undefined : name?.trim() || undefined
    return { name: peerName(did, fallback), avatarUrl: peerAvatarUrl(did) }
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

    watchThreadAvatars: watched.watchThreadAvatars,
    watchForwardContacts: watched.watchForwardContacts,
    watchPeerAvatars: watched.watchPeerAvatars,
    refreshGroupAvatars: tell,

    resource(kind, id, ref) {
      const target = { kind, id }
      const isShown =
        kind === 'user'
          ? publishedRef(id) === ref
          : watched.isWatched(target) && shownRef(target) === ref
      if (isClosed || !isShown) return null
      return ref.startsWith('avatar/') ? cache.displayedUri(avatarTargetKey(target)) : ref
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
