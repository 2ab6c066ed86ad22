import type { ErrorCode } from '../contract/errors.ts'

/** In UTF-16 code units. */
export const CAPTION_MAX_LENGTH = 1000

/** Files that the user has chosen, before they are sent. The page never learns where they lie. */
export interface ChatFileSelection {
  readonly selectionId: string
  readonly source: 'media-picker' | 'file-picker' | 'paste-files' | 'paste-image' | 'drop'
  readonly items: readonly ChatFileAsset[]
  readonly rejected: readonly { readonly name: string; readonly code: ErrorCode }[]
}

export interface ChatFileAsset {
  readonly id: string
  readonly token: string
  readonly name: string
  readonly bytes: number
  readonly mime: string
  readonly width?: number
  readonly height?: number
  readonly durationMs?: number
  readonly sendAs: 'image' | 'video' | 'file'
  readonly displayUrl?: string
}

/** One message of those that the files will be sent as. */
export interface AttachmentPlanGroup {
  /** That of its first file. */
  readonly id: string
  readonly kind: 'album' | 'image' | 'video' | 'file'
  readonly attachmentIds: readonly string[]
  readonly caption?: string
}

export type AttachmentDraft =
  | { readonly status: 'closed' }
  | (StagedFiles & { readonly status: 'confirming' | 'submitting' })
  /** Keeps the files that have not been sent. */
  | (StagedFiles & { readonly status: 'failed'; readonly error: { readonly code: ErrorCode } })

interface StagedFiles {
  readonly selection: ChatFileSelection
  /** As it was typed. */
  readonly caption: string
  readonly plan: readonly AttachmentPlanGroup[]
}
