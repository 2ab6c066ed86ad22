/** Pictures, films and files on the timeline. */
export {
  createMediaOutgoing,
  type MediaOptions,
  type MediaOutgoing,
  type MediaOutgoingPorts,
  type MediaSendStart,
} from './outgoing.ts'
export type { MediaKind, MediaPick } from './preparing.ts'
