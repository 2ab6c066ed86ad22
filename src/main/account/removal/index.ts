/** Signs out here once the account, or its other devices, have let this one go. */
export { createAccountRemoval, type RemovalCause } from './account-removal.ts'
