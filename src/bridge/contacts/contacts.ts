/*
 * Types the contact flows as the page opens them. Each opening promises either a handle or a
 * failure with its code, so `ok` has to be checked before the handle is used. A handle ties one
 * kind of snapshot to the commands that belong to it, and keeps what it was opened for beside
 * them.
 */
import type { BridgeResult, DesktopSession, ProductQueryHandle } from '../contract/records.ts'
import type {
  ContactBannerCommand,
  ContactBannerScope,
  StrangerBannerState,
} from './contact-banner.ts'
import type { ContactListCommand, ContactListSnapshot } from './contact-list.ts'
import type {
  ContactLookupCommand,
  ContactLookupReceipt,
  ContactLookupSnapshot,
} from './contact-lookup.ts'
import type {
  ContactProfileCommand,
  ContactProfileSnapshot,
  ContactProfileTarget,
} from './contact-profile.ts'

export interface ContactListHandle
  extends ProductQueryHandle<ContactListSnapshot, ContactListCommand> {
  readonly session: DesktopSession
}

export interface ContactBannerHandle
  extends ProductQueryHandle<StrangerBannerState, ContactBannerCommand> {
  readonly scope: ContactBannerScope
}

/**
 * The third type argument takes the place of the plain receipt, so an answer to a command can also
 * name the chat that it opened.
 */
export interface ContactLookupHandle
  extends ProductQueryHandle<ContactLookupSnapshot, ContactLookupCommand, ContactLookupReceipt> {
  readonly session: DesktopSession
}

export interface ContactProfileHandle
  extends ProductQueryHandle<ContactProfileSnapshot, ContactProfileCommand> {
  readonly session: DesktopSession
  readonly target: ContactProfileTarget
}

/** A window has one handle of each kind. Opening the next ends the one before. */
export interface ContactsClients {
  list(input: { readonly session: DesktopSession }): Promise<BridgeResult<ContactListHandle>>
  /**
   * Takes the scope itself, where the others take a record around the session.
   */
  banner(scope: ContactBannerScope): Promise<BridgeResult<ContactBannerHandle>>
  lookup(input: { readonly session: DesktopSession }): Promise<BridgeResult<ContactLookupHandle>>
  profile(input: {
    readonly session: DesktopSession
    readonly target: ContactProfileTarget
  }): Promise<BridgeResult<ContactProfileHandle>>
}
