/** Whom the account knows, and whose messages it takes. */
export { type AccountContacts, createAccountContacts } from './account-contacts.ts'
