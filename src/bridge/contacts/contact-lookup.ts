import type { ErrorCode } from '../contract/errors.ts'
import type { CommandReceipt } from '../contract/records.ts'
import { type Checked, id, record, text, variants } from '../contract/rules.ts'
import { isFormSession } from '../contract/sessions.ts'
import { parseContactRequest } from './contact-request.ts'

const isCommand = variants('action', {
  submit: { query: text(0, 4096) },
  'select-result': { resultId: id },
  retry: {},
  clear: {},
})

export type ContactLookupCommand = Checked<typeof isCommand>
export const parseContactLookupRequest = parseContactRequest(
  record({ session: isFormSession }),
  isCommand,
)

/** The shortest keyword that is looked up. */
export const CONTACT_LOOKUP_MIN_LENGTH = 5

/** What is looked up for the text that the user typed. */
export const contactLookupKeyword = (input: string): string => input.trim().replace(/^@/, '')

export interface ContactLookupSnapshot {
  readonly state: ContactLookupState
}

export type ContactLookupState =
  | { readonly status: 'idle' }
  | { readonly status: 'too-short'; readonly query: string; readonly missing: number }
  | { readonly status: 'searching'; readonly query: string; readonly requestId: string }
  | {
      readonly status: 'ready'
      readonly query: string
      readonly results: readonly LookupResult[]
    }
  | {
      readonly status: 'failed'
      readonly query: string
      readonly error: { readonly code: ErrorCode }
    }

export interface LookupResult {
  readonly id: string
  /** Without its prefix. */
  readonly did: string
  readonly nickname?: string
  readonly username?: string
  /** Whether the person is known there, and not only a keyword that could be somebody's DID. */
  readonly profiled: boolean
  readonly avatarUrl: string
}

/** A selected result that is a contact has its chat opened at once. */
export interface ContactLookupReceipt extends CommandReceipt {
  readonly opened?: {
    readonly conversationId: string
    readonly name: string
    readonly avatarUrl?: string
  }
}
