import { createFormClient } from '../clients/form.ts'
import type { Transport } from '../clients/transport.ts'
import type { BridgeWorld } from '../clients/world.ts'
import type { ContactsClients } from './contacts.ts'

export const createContactsClients = (
  open: (view: keyof ContactsClients) => Transport,
): ContactsClients => ({
  list: createFormClient(open('list'), 'ERR_CONTACTS_LOAD', (input) => input),
  banner: createFormClient(open('banner'), 'ERR_CONTACT_BANNER_LOAD', (scope) => ({ scope })),
  lookup: createFormClient(open('lookup'), 'ERR_CONTACT_LOOKUP', (input) => input),
  profile: createFormClient(open('profile'), 'ERR_CONTACT_PROFILE_LOAD', (input) => input),
})

export const exposeContacts = ({ open }: BridgeWorld) => ({
  desktopContacts: createContactsClients((view) => open(`contact-${view}`)),
})
