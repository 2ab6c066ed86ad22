/** Files and links of the chats. */
export { createMediaFeature, type MediaPorts } from './chat-files.ts'
export type { AssertCurrent, ChatFiles, ResourceSlice, SendLease } from './files/chat-files.ts'
