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

/** What a chat has to do with files and links. Its calls never reject. */
export interface ChatFilesClient {
  /** By the system, in the user's browser. */
  openLink(input: InputOf<'openLink'>): Promise<BridgeResult>
}
