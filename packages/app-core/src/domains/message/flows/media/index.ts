/** Pictures, films and files on the timeline. */
export {
  createMediaAggregate,
  type LinkEntry,
  type MediaEntry,
  type MediaSection,
  type MediaTab,
} from './aggregate.ts'
export {
  createMediaOutgoing,
  type MediaOptions,
  type MediaOutgoing,
  type MediaOutgoingPorts,
  type MediaSendStart,
} from './outgoing.ts'
export type { MediaKind, MediaPick } from './preparing.ts'
