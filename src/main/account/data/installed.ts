import type { SignalingClient } from '@quorl/app-core/domains/call'
import type { PeerCard, PrefSync } from '@quorl/app-core/domains/conversation'
import type { MyProfile } from '@quorl/app-core/domains/identity/profile'
import type { Conversation } from '@quorl/app-core/domains/message'
import type { CoarseSeen, ConvPref, NameOutcome } from '@quorl/app-core/gateways'
import type { DesktopDatabase } from '@quorl/persistence/database'
import type { MyProfileView } from '../../../bridge/profile/index.ts'
import type { AttachmentMedia } from '../attachments/index.ts'
import type { GroupDirectory } from '../groups/index.ts'
import type { SaveTurn } from '../owner/index.ts'
import type { ContactDirectory } from './contact-directory.ts'
import type { RowId } from './message-names.ts'

/** What a chat needs of the network. */
export interface ChatActions {
  /** Adds the row, or fails, before it returns: a caller whose text is refused still has it. */
  sendText(conversationId: string, text: string): void
  /** The same for somebody's words that go on to others: no page is asked what it looks like. */
  forwardText(conversationId: string, text: string): void
  /** Like a reaction, it fails where the peer cannot be told. */
  edit(conversationId: string, messageId: RowId, text: string): Promise<void>
  react(conversationId: string, messageId: RowId, emoji: string, selected: boolean): Promise<void>
  /** Fetches the reactions to these messages, which no pull brings, until `leave` is cancelled. */
  reconcile(
    conversationId: string,
    messageIds: readonly RowId[],
    leave: { cancelled: boolean },
  ): Promise<void>
}

/** What an account still sends, for whoever wants to leave it. */
export interface AccountTransfers {
  /** Refuses whatever is new. The answer lets it pass again. */
  hold(): () => void
  hasPending(): Promise<boolean>
  /** Everything on its way fails, visibly. */
  interrupt(): Promise<void>
}

/** How people and groups look to the account. Nothing in it waits for the network. */
export interface ConversationDisplay {
  reset(): void
  /** Comes before the timeline is shown. */
  load(ownerDid: string, db: DesktopDatabase): Promise<void>
  /** Tells when a name or a picture may have changed, the account's own too. */
  subscribe(listener: () => void): () => void

  /** What stands above the conversation and in the list. */
  project(conversation: Conversation): { readonly name: string; readonly avatarUrl?: string }
  /** What the user calls them, else what they call themselves, else the fallback: a short DID. */
  peerName(did: string, fallback?: string): string
  /** Addresses for the page. Everybody has a picture once the account is loaded; a group may not. */
  peerAvatarUrl(did: string): string | undefined
  groupAvatarUrl(groupId: string): string | undefined
  accountAvatarUrl(): string | undefined

  /** How a peer presents themselves, if that was fetched by now. */
  peerCard(did: string): PeerCard | undefined
  /** Both fetch what is older than half a minute. Whoever subscribes hears of what is new. */
  warmPeerCards(dids: readonly string[]): void
  refreshPeer(did: string): void

  /** Pictures are fetched and kept for what somebody looks at: each gives what ends the look. */
  watchThreadAvatars(conversationId: string): () => void
  /** All contacts that are not blocked. */
  watchForwardContacts(): () => void
  /** By DID, with the reference of a picture where one is known. */
  watchPeerAvatars(peers: ReadonlyMap<string, string | undefined>): () => void
  /** What is known of groups has changed. */
  refreshGroupAvatars(): void

  /** The file of the picture that is displayed now, or its reference if the program brings it. */
  resource(kind: 'user' | 'group', id: string, ref: string): string | null
}

/** An account's own profile while it is loaded, as windows show and change it. */
export interface DesktopMyProfile
  extends Pick<MyProfile, 'hydrateMyProfileFromServer' | 'profileOf' | 'profileSnapshot'> {
  subscribeProfile: MyProfile['subscribe']
  /** An empty text unloads the account, at once. */
  loadMyProfileForDid(did: string): Promise<void>
  read(): MyProfileView
  /** Tells whenever `read` may answer something else. */
  subscribe(listener: () => void): () => void
  /** Reads again what could not be read, and takes over what other devices have changed. */
  refresh(): Promise<void>
  /** Completes when it is stored here. It goes to the store later, and again if that fails. */
  setNickname(value: string): Promise<void>
  setUsername(value: string, turn?: SaveTurn): Promise<NameOutcome>
  /** Completes once the store has it. */
  setAvatar(ref: string, turn?: SaveTurn): Promise<void>
}

/** When peers were last there, as far as they let the account see it. Always ask by canonical DIDs. */
export interface PeerPresenceView {
  /** The last answer, however old. */
  presenceSnapshot(
    did: string,
  ): { readonly coarse: CoarseSeen; readonly visible: boolean } | undefined
  /** Asks about those whose answer is old. Tells how many these were. */
  loadPresenceMany(dids: readonly string[]): Promise<number>
  subscribeVersion(listener: () => void): () => void
}

/** What parts of the account add to its data, a line for each. Until then it is not there. */
export interface InstalledServices {
  readonly actions: ChatActions
  readonly transfers: AccountTransfers
  readonly attachmentMedia: AttachmentMedia
  readonly display: ConversationDisplay
  readonly presence: PeerPresenceView
  readonly myProfile: DesktopMyProfile
  readonly contacts: ContactDirectory
  /** Tells peers and the account's other devices of calls, once the engine is there. */
  readonly signaling: SignalingClient
  readonly groups: GroupDirectory
  /** The reference of a group's picture, where the account knows it. */
  groupAvatarRef(groupId: string): string | undefined
  /** The way of the conversations' preferences to the account's other devices. */
  loadPrefSync(): Promise<PrefSync>
  applyGroupNotePrefs(ownerDid: string, prefs: readonly ConvPref[]): Promise<void>
}
