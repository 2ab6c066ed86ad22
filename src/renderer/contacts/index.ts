/** The people whom the account knows, and those in its chats. */
export { chatProfilePart } from './chat-profile/chat-profile-part.tsx'
export { contactsPart } from './contacts-part.tsx'
export { contactsText } from './contacts-text.ts'
