/** Files and links of the chats: what the user brings, and what a viewer shows. */
export { createAttachmentDraft } from './draft/attachment-draft.ts'
export { createMediaFeature, type MediaPorts } from './file-requests.ts'
export type { AssertCurrent, ChatFiles, ResourceSlice, SendLease } from './files/chat-files.ts'
export { type ChatFilesPorts, createChatFiles } from './files/create-chat-files.ts'
export { installMediaProtocol } from './files/media-protocol.ts'
export { createNativeFileHost, type NativeFileHost, type PasteResult } from './files/native-host.ts'
export { createMediaActions } from './view/media-actions.ts'
export { createMediaBody } from './view/media-body.ts'
