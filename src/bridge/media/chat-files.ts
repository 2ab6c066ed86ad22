import type { ChatFileSelection } from '../chat/index.ts'
import type { BridgeResult } from '../contract/records.ts'
import {
  type Checked,
  listOf,
  oneOf,
  parser,
  plainText,
  text,
  variants,
} from '../contract/rules.ts'
import { fileSession } from '../contract/sessions.ts'

const session = fileSession
const name = plainText(1, 256)
const url = plainText(1, 8192)

const isRequest = variants('operation', {
  pick: { session, mode: oneOf('media', 'file') },
  paste: { session },
  /** The paths come from the bridge script itself; the page gets a ticket for them. */
  captureDrop: { paths: listOf(plainText(1, 32_768), 1, 256) },
  drop: { session, ticket: name },
  release: { session, selectionId: name },
  preview: { session, assetId: name },
  closePreview: { session, url },
  saveAs: { session, assetId: name },
  openFile: { session, assetId: name },
  revealFile: { session, assetId: name },
  copyText: { session, text: text(0, 1_000_000) },
  openLink: { session, url },
})

export type FileRequest = Checked<typeof isRequest>
export const parseFileRequest = parser(isRequest)

type InputOf<Operation extends FileRequest['operation']> = Omit<
  Extract<FileRequest, { operation: Operation }>,
  'operation'
>

export type FilePick =
  | { readonly kind: 'selection'; readonly selection: ChatFileSelection }
  | { readonly kind: 'cancelled' }

export type FilePaste =
  | Extract<FilePick, { kind: 'selection' }>
  | { readonly kind: 'text'; readonly text: string }
  /** Something that no chat can take, or nothing at all. */
  | { readonly kind: 'unsupported' | 'empty' }

export type FilePreview =
  | { readonly status: 'unsupported' }
  | {
      readonly status: 'ready'
      readonly displayUrl: string
      readonly kind: 'image' | 'video' | 'file'
      readonly mime: string
      readonly supported: boolean
      readonly width?: number
      readonly height?: number
      readonly durationMs?: number
    }

/** What a chat has to do with files and links. Its calls never reject. */
export interface ChatFilesClient {
  pick(input: InputOf<'pick'>): Promise<BridgeResult<FilePick>>
  /** What the system's clipboard holds. */
  paste(input: InputOf<'paste'>): Promise<BridgeResult<FilePaste>>
  /** Takes the ticket that `onDrop` has told of, within half a minute. */
  drop(input: InputOf<'drop'>): Promise<BridgeResult<FilePick>>
  release(input: InputOf<'release'>): Promise<BridgeResult>
  preview(input: InputOf<'preview'>): Promise<BridgeResult<FilePreview>>
  closePreview(input: InputOf<'closePreview'>): Promise<BridgeResult>
  saveAs(input: InputOf<'saveAs'>): Promise<BridgeResult<{ readonly cancelled: boolean }>>
  openFile(input: InputOf<'openFile'>): Promise<BridgeResult>
  /** In the system's file manager. */
  revealFile(input: InputOf<'revealFile'>): Promise<BridgeResult>
  copyText(input: InputOf<'copyText'>): Promise<BridgeResult>
  /** By the system, in the user's browser. */
  openLink(input: InputOf<'openLink'>): Promise<BridgeResult>
  /**
   * Hears of files that the user drops where `data-desktop-file-drop` is "enabled". Gives back what
   * ends it.
   */
  onDrop(listener: (result: BridgeResult<DropTicket>) => void): () => void
}

export interface DropTicket {
  readonly ticket: string
}
