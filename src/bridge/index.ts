/** The contract between the sandboxed page and the main process: what all features share. */
export {
  type ApplicationEvent,
  type ApplicationIdentity,
  type ApplicationReply,
  type ApplicationRequest,
  type ApplicationSnapshot,
  type ConversationSummary,
  type DesktopClient,
  parseRequest,
  type SelfCheckSnapshot,
} from './application/application.ts'
export type {
  AvatarCatalogEntry,
  AvatarChoice,
  AvatarDraft,
  AvatarPickResult,
  AvatarSelection,
  AvatarsClient,
} from './contract/avatars.ts'
export type { CardShareView } from './contract/card-share.ts'
export { CHANNELS, type Channel, eventChannel, requestChannel } from './contract/channels.ts'
export { DesktopBridgeError, type ErrorCode } from './contract/errors.ts'
export {
  type BridgeResult,
  type Capability,
  type CommandReceipt,
  type DesktopSession,
  type Failure,
  type FlowSnapshot,
  type HandleEvent,
  type Loaded,
  type Loading,
  type LoadState,
  type Page,
  type ProductQueryHandle,
  type Query,
  type SnapshotChange,
  sameSession,
} from './contract/records.ts'
export { type DesktopGlobals, type DesktopRuntime, desktopGlobals } from './globals.ts'
export {
  parseWindowRequest,
  type WindowClient,
  type WindowRequest,
  type WindowSnapshot,
} from './window/window.ts'
