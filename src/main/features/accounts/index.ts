/** The accounts that are saved here: listed, entered, left and removed. */
export { type AccountsPorts, createAccountsFeature } from './feature.ts'
