/*
 * Describes the view of a group's media, files and links, which is opened on top of an open chat.
 * Commands refresh it, change the tab or locate a row, and the snapshot holds the lists along with
 * the outcome of the last search.
 */
import { onHandle } from '../contract/handle-requests.ts'
import type { LoadState } from '../contract/records.ts'
import { type Checked, id, oneOf, parser, record, variants } from '../contract/rules.ts'
import { isChatSession } from '../contract/sessions.ts'

/** It shows what the open chat has loaded, so it names that chat's handle. */
const isScope = record({ session: isChatSession, conversationId: id, threadHandle: id })

const isCommand = variants('action', {
  refresh: {},
  'set-tab': { tab: oneOf('media', 'files', 'links') },
  locate: { key: id },
})

/**
 * The handle is that of this view, not the threadHandle in the scope, which belongs to the chat.
 */
const isRequest = variants('op', {
  open: { input: isScope },
  ...onHandle(isCommand),
  retryThumbnail: { handle: id, key: id },
})

export type GroupMediaScope = Checked<typeof isScope>
export type GroupMediaCommand = Checked<typeof isCommand>
export type GroupMediaRequest = Checked<typeof isRequest>
export const parseGroupMediaRequest = parser(isRequest)

/**
 * Each list has its own load state, so one can still be loading while another is there.
 */
export interface GroupMediaSnapshot {
  readonly tab: 'media' | 'files' | 'links'
  readonly media: LoadState<readonly GroupMediaMonth[]>
  readonly files: LoadState<readonly GroupFileRow[]>
  readonly links: LoadState<readonly GroupLinkRow[]>
  /**
   * The request id ties an outcome to its "locate", so a late one can be told from that of a newer
   * command.
   */
  readonly locate:
    | { readonly status: 'idle' }
    | { readonly status: 'found'; readonly requestId: string; readonly messageId: string }
    | { readonly status: 'missing'; readonly requestId: string }
}

/**
 * Media alone are grouped by month, while files and links are flat lists.
 */
export interface GroupMediaMonth {
  /** Such as "2024-03". */
  readonly month: string
  readonly items: readonly GroupMediaItem[]
}

interface GroupMediaRow {
  /**
   * Names the row in "locate", and for media also in "retryThumbnail".
   */
  readonly key: string
  readonly messageId: string
  readonly sentAt: number
}

export interface GroupMediaItem extends GroupMediaRow {
  readonly assetId: string
  readonly thumbnailUrl?: string
  readonly mediaType: 'image' | 'video'
  /**
   * The type doesn't tie this to "video", so a video may lack it too.
   */
  readonly durationMs?: number
}

export interface GroupFileRow extends GroupMediaRow {
  readonly assetId: string
  readonly name: string
  readonly size: number
  readonly sender: string
}

export interface GroupLinkRow extends GroupMediaRow {
  readonly url: string
  readonly title?: string
  readonly summary?: string
}
