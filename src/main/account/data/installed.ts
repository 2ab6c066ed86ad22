import type { PrefSync } from '@quorl/app-core/domains/conversation'
import type { ConvPref } from '@quorl/app-core/gateways'
import type { DesktopDatabase } from '@quorl/persistence/database'
import type { ContactDirectory } from '../contacts/index.ts'
import type { DesktopMyProfile } from '../profile/index.ts'

/** What a chat needs of the network. */
export interface ChatActions {
  /** Adds the row, or fails, before it returns: a caller whose text is refused still has it. */
  sendText(conversationId: string, text: string): void
  /** Like a reaction, it fails where the peer cannot be told. */
  edit(conversationId: string, messageId: string, text: string): Promise<void>
  react(conversationId: string, messageId: string, emoji: string, selected: boolean): Promise<void>
  /** Fetches the reactions to these messages, which no pull brings, until `leave` is cancelled. */
  reconcile(
    conversationId: string,
    messageIds: readonly string[],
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

/** The avatars that the account has stored. */
export interface AvatarDisplay {
  reset(): void
  /** Comes before the timeline is shown, and waits for no network. */
  load(ownerDid: string, db: DesktopDatabase): Promise<void>
  /** Of the account itself, for the page. */
  accountAvatarUrl(): string | undefined
  /** Tells when a name or a picture may have changed, the account's own too. */
  subscribe(listener: () => void): () => void
}

/** What parts of the account add to its data, a line for each. Until then it is not there. */
export interface InstalledServices {
  readonly actions: ChatActions
  readonly transfers: AccountTransfers
  readonly display: AvatarDisplay
  readonly myProfile: DesktopMyProfile
  readonly contacts: ContactDirectory
  /** The way of the conversations' preferences to the account's other devices. */
  loadPrefSync(): Promise<PrefSync>
  applyGroupNotePrefs(ownerDid: string, prefs: readonly ConvPref[]): Promise<void>
}
