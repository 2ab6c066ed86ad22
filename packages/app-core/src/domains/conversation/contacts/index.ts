/** Whom the account knows, and from whom it takes nothing. */
export {
  type Contact,
  contactIndex,
  displayContactName,
  type PeerCard,
  type RemoteContact,
  sorted,
} from './contact.ts'
export { type ContactsPorts, type ContactsStore, createContactsStore } from './contacts-store.ts'
export { cmpByLastSeen, type SeenSubject, sortByLastSeen } from './last-seen.ts'
export { type ChangeNotifier, type ContactService, createContactService } from './service.ts'
