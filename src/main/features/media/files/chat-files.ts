import type { ChatFileAsset, ChatFileSelection } from '../../../../bridge/chat/index.ts'
import type { DesktopSession } from '../../../../bridge/index.ts'
import type { FilePaste, FilePick, FilePreview } from '../../../../bridge/media/index.ts'
import type { ResourceCheck } from '../../../desktop/security/index.ts'

/** Whose files they are: one window's, for as long as it shows this session. */
type Owner = readonly [windowId: number, session: DesktopSession]

/** Throws once whoever asked is no longer there. */
export type AssertCurrent = () => void

/** What is being sent. It outlives the window that it was chosen in. */
export interface SendLease {
  readonly leaseId: string
  readonly items: readonly Omit<ChatFileAsset, 'displayUrl'>[]
}

export interface ResourceSlice {
  readonly bytes: Uint8Array
  readonly mime: string
  /** Of the whole resource. */
  readonly size: number
  readonly start: number
  /** Exclusive. */
  readonly end: number
  readonly partial: boolean
}

/**
 * Every file that a user brings into a chat, and every one that a viewer shows: a private copy of
 * each, granted to one window of one session. Pages know them by ids and URLs, never by a path.
 * Failures are `FilePlatformError`s, or the owner's own when the session is over.
 */
export interface ChatFiles {
  pick(...args: [...Owner, mode: 'media' | 'file']): Promise<FilePick>
  paste(...args: Owner): Promise<FilePaste>
  /** Gives a ticket, with which the window's page gets the selection by `drop`. */
  captureDrop(windowId: number, paths: readonly string[]): string
  drop(...args: [...Owner, ticket: string]): Promise<FilePick>
  release(...args: [...Owner, selectionId: string]): Promise<void>
  /** `allowHostVideo` tries films of an unknown kind, too. The attempt names it in the log. */
  preview(
    ...args: [...Owner, assetId: string, allowHostVideo?: boolean, attempt?: string]
  ): Promise<FilePreview>
  closePreview(...args: [...Owner, url: string]): void
  saveAs(
    ...args: [...Owner, assetId: string, assertCurrent?: AssertCurrent]
  ): Promise<{ readonly cancelled: boolean }>
  openFile(...args: [...Owner, assetId: string, reveal: boolean]): Promise<void>
  copyText(...args: [...Owner, text: string]): Promise<void>
  openLink(...args: [...Owner, url: string]): Promise<void>

  /** For the one draft that takes a selection: a second claim fails. */
  claimSelection(...args: [...Owner, selectionId: string]): ChatFileSelection
  /**
   * Without `remaining`, all items are sent. Those of the user's files are left out that have changed,
   * and it fails where there are no others.
   */
  retainForSend(
    ...args: [...Owner, selectionId: string, remaining?: ReadonlySet<string>]
  ): Promise<SendLease>
  /** By an item's token. The thumbnail is a PNG. */
  sendSource(
    leaseId: string,
    token: string,
  ): { readonly path: string; readonly thumbnail?: Uint8Array }
  readSend(leaseId: string, token: string): Promise<Uint8Array>
  releaseSend(leaseId: string): Promise<void>

  /** Takes a copy of a file that was received, as a selection of one. */
  registerDownloaded(
    ...args: [...Owner, path: string, name?: string, attempt?: string]
  ): Promise<Extract<FilePick, { kind: 'selection' }>>
  voiceUrl(...args: [...Owner, assetId: string, mime: string]): string
  /** With the system's program: a named copy beside the file, which stays. */
  openDownloaded(
    ...args: [...Owner, path: string, name: string, reveal: boolean, assertCurrent: AssertCurrent]
  ): Promise<void>
  /** `read` is asked at every request. */
  messageThumbnail(...args: [...Owner, mime: string, read: () => Promise<Uint8Array>]): {
    readonly url: string
    readonly release: () => void
  }

  readonly allowedResource: ResourceCheck
  resourceAttempt(url: string): string | undefined
  resource(url: string, range?: string): Promise<ResourceSlice>
  /** Another document may come into the window: what was granted to this one is over. */
  resetWindow(windowId: number): void
  dispose(): Promise<void>
}
