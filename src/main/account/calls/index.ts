/** The calls that the account's other devices, or its peers, have had. */
export { createAccountCalls } from './account-calls.ts'
