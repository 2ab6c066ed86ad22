/** The people that the account knows. */
export {
  type ContactBannerCommand,
  type ContactBannerScope,
  parseContactBannerRequest,
  type StrangerBannerState,
} from './contact-banner.ts'
export {
  type ContactListCommand,
  type ContactListRow,
  type ContactListSection,
  type ContactListSnapshot,
  parseContactListRequest,
} from './contact-list.ts'
export {
  CONTACT_LOOKUP_MIN_LENGTH,
  type ContactLookupCommand,
  type ContactLookupReceipt,
  type ContactLookupSnapshot,
  type ContactLookupState,
  contactLookupKeyword,
  type LookupResult,
  parseContactLookupRequest,
} from './contact-lookup.ts'
export {
  CONTACT_REMARK_MAX_UNITS,
  type ContactEditor,
  type ContactProfile,
  type ContactProfileCommand,
  type ContactProfileSnapshot,
  type ContactProfileTarget,
  type ProfileEntries,
  type ProfileEntryState,
  parseContactProfileRequest,
} from './contact-profile.ts'
export type { ContactsClients } from './contacts.ts'
export type { ContactPresence } from './presence.ts'
