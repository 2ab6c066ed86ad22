import { createAccountContacts } from '../account/contacts/index.ts'
import type { AccountPart, PartPorts } from '../account/pipeline/index.ts'
import { createAccountProfile } from '../account/profile/index.ts'

/**
 * What an account's messages can do besides texts, a line for each part. Contacts stand first: they
 * know whose messages may pass, and are the last to go. One part that builds on another is handed it.
 */
export const createAccountParts = (ports: PartPorts): AccountPart[] => [
  createAccountContacts(ports),
  createAccountProfile(ports),
]
