import type { ContactsStore } from '@quorl/app-core/domains/conversation'

/** What windows ask of the people whom the account knows, and what they do with them. */
export interface ContactDirectory {
  /**
   * The records: `subscribe`, `getContacts` (a new list for each change, blocked people too),
   * `getContact`, `isBlocked` and `displayContactName` answer at once. `addContact`, `setContactRemark` and
   * `removeContact` are done once the store has taken them, and fail with what it says; until then
   * nothing changes here. `searchGlobal` asks the name service, and fails where that does.
   */
  readonly contacts: Pick<
    ContactsStore,
    | 'addContact'
    | 'contactsLoadedFor'
    | 'displayContactName'
    | 'getContact'
    | 'getContacts'
    | 'isBlocked'
    | 'removeContact'
    | 'searchGlobal'
    | 'setContactRemark'
    | 'subscribe'
  >
  /** Completes when the records have been read here, without a network, or fails. */
  localReady(): Promise<void>
  localFailed(): boolean
  /** Until then nobody can tell who is a stranger. */
  blockReady(): boolean
  /** Brings the records in line with the store, and fails where that cannot be read. */
  restore(): Promise<void>

  /** The offer to add whoever writes in this conversation. `ConversationData.subscribe` tells. */
  isBannerDismissed(conversationId: string): Promise<boolean>
  dismissBanner(conversationId: string): Promise<void>
}
