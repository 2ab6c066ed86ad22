/*
 * Makes the clients of the contact views from the general form client and gathers them into one
 * global for the page. The views differ in their error code, their channel and the fields their
 * handles show.
 */
import { createFormClient } from '../clients/form.ts'
import type { Transport } from '../clients/transport.ts'
import type { BridgeWorld } from '../clients/world.ts'
import type { ContactsClients } from './contacts.ts'

/**
 * `offer` returns the input itself, so its fields, such as the session, lie beside the operations
 * of the handle.
 */
const createContactsClient = (transport: Transport): ContactsClients['list'] =>
  createFormClient(transport, 'ERR_CONTACTS_LOAD', (input) => input)

/**
 * Here the input becomes the single field `scope` instead.
 */
const createContactBannerClient = (transport: Transport): ContactsClients['banner'] =>
  createFormClient(transport, 'ERR_CONTACT_BANNER_LOAD', (scope) => ({ scope }))

const createContactLookupClient = (transport: Transport): ContactsClients['lookup'] =>
  createFormClient(transport, 'ERR_CONTACT_LOOKUP', (input) => input)

const createContactProfileClient = (transport: Transport): ContactsClients['profile'] =>
  createFormClient(transport, 'ERR_CONTACT_PROFILE_LOAD', (input) => input)

/**
 * Opens all four transports at once, but a flow only when a view's client is called.
 */
export const createContactsClients = (
  open: (view: keyof ContactsClients) => Transport,
): ContactsClients => ({
  list: createContactsClient(open('list')),
  banner: createContactBannerClient(open('banner')),
  lookup: createContactLookupClient(open('lookup')),
  profile: createContactProfileClient(open('profile')),
})

/**
 * The key of a view is part of its channel's name: 'banner' leads to 'contact-banner'. Renaming a
 * key therefore changes the channel too.
 */
export const exposeContacts = ({ open }: BridgeWorld) => ({
  desktopContacts: createContactsClients((view) => open(`contact-${view}`)),
})
