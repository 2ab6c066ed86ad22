/** Sending pictures, films and files. */
export { createAccountMedia } from './account-media.ts'
