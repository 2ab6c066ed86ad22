/** Files that were sent, received or chosen. */
export {
  type ChatFilesClient,
  type DropTicket,
  type FilePaste,
  type FilePick,
  type FilePreview,
  type FileRequest,
  parseFileRequest,
} from './chat-files.ts'
export { formatVideoTime } from './video-time.ts'
