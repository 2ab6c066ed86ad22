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
export {
  type ContactsSync,
  type ContactsSyncPorts,
  createContactsSync,
} from './contacts-sync.ts'
export { cmpByLastSeen, type SeenSubject, sortByLastSeen } from './last-seen.ts'
export {
  createPeerPresence,
  type PeerPresence,
  type PeerPresencePorts,
  PRESENCE_POLL_MS,
} from './presence.ts'
export {
  type ChangeNotifier,
  type ContactService,
  type ContactServicePorts,
  createContactService,
} from './service.ts'
