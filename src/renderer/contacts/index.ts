/** The people whom the account knows. */
export { contactsPart } from './contacts-part.tsx'
