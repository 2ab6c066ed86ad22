/** How people and groups look to the account. */
export { createAccountDisplay } from './account-display.ts'
