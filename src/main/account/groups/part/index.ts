/** Puts the groups onto an account's messages. */
export { createAccountGroups } from './account-groups.ts'
