/** Files and links of the chats. */
export { createMediaFeature, type MediaPorts } from './chat-files.ts'
