/** Files that were sent, received or chosen. */
export { type ChatFilesClient, type FileRequest, parseFileRequest } from './chat-files.ts'
export { formatVideoTime } from './video-time.ts'
