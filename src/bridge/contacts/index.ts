/** The people that the account knows. */
export {
  type ContactBannerCommand,
  type ContactHandle,
  type ContactListCommand,
  type ContactLookupCommand,
  type ContactProfileCommand,
  type ContactsClients,
  type ProfileTarget,
  parseContactBannerRequest,
  parseContactListRequest,
  parseContactLookupRequest,
  parseContactProfileRequest,
} from './contacts.ts'
