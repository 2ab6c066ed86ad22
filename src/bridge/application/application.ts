/*
 * Sets the shapes that pass between the application client and the side that answers it, and
 * checks incoming requests. Each request names an operation, its own id and the connection it
 * belongs to. A reply repeats the id, so the client can tell that it got the answer to its own
 * question, while an event carries the connection instead.
 */
import type { ErrorCode } from '../contract/errors.ts'
import type { DesktopSession } from '../contract/records.ts'
import { type Checked, matching, oneOf, parser, text, variants } from '../contract/rules.ts'
import { anySession } from '../contract/sessions.ts'

export interface ConversationSummary {
  readonly id: string
  readonly kind?: 'group' | 'privacy'
  readonly name: string
  readonly did: string
  readonly unread: number
  readonly muted: boolean
}

export interface ApplicationSnapshot {
  readonly session: DesktopSession
  /**
   * Orders the snapshots of one session: the client drops one whose revision is not above that of
   * the snapshot it holds.
   */
  readonly revision: number
  readonly conversations: readonly ConversationSummary[]
  readonly loaded: boolean
  readonly syncing: boolean
}

/**
 * The reason can be read only once `available` has been found to be false.
 */
export type LoginCapability =
  | { readonly available: true }
  | { readonly available: false; readonly reason: 'ERR_CAPABILITY_UNAVAILABLE' }

export interface ApplicationIdentity {
  readonly session: DesktopSession
  readonly status: 'authenticated' | 'unauthenticated' | 'device-removed'
  readonly capabilities: {
    readonly pairLogin: LoginCapability
    readonly googleLogin: LoginCapability
    readonly appleLogin: LoginCapability
    readonly walletLogin: LoginCapability
  }
}

/** What the check of the installation's storage has found so far. */
export interface SelfCheckSnapshot {
  readonly version: string
  readonly instance: string
  readonly phase: 'idle' | 'written' | 'verified' | 'cleared' | 'failed'
  readonly lastOperation: null | 'write' | 'verify' | 'clear'
  readonly code: ErrorCode | null
  readonly restored: boolean
  readonly database: boolean
  readonly secureStorage: boolean
  readonly preferences: boolean
}

/**
 * Between 1 and 100 characters. The client's ids, two base-36 parts and a counter joined by
 * underscores, fit this.
 */
const token = matching(/^[A-Za-z0-9_-]{1,100}$/)
const connected = { version: oneOf(1), id: token, connection: token }
/**
 * Connecting is what yields the session, so `connect` cannot name one, and `disconnect` goes
 * without it too. The other operations must name theirs.
 */
const bound = { ...connected, session: anySession }

const isRequest = variants('operation', {
  connect: connected,
  disconnect: connected,
  getSnapshot: bound,
  getIdentity: bound,
  getConversation: { ...bound, conversationId: text(1, 256) },
  syncMessages: bound,
  subscribe: bound,
  unsubscribe: bound,
  getSelfCheck: bound,
  writeSelfCheck: bound,
  verifySelfCheck: bound,
  clearSelfCheck: bound,
})

/**
 * Derived from the rules, so that a new operation or field is added in one place and the client's
 * types follow.
 */
export type ApplicationRequest = Checked<typeof isRequest>
export const parseRequest = parser(isRequest)

export type ApplicationReply =
  | { readonly ok: true; readonly id: string; readonly value: unknown }
  | {
      readonly ok: false
      readonly id: string
      readonly error: { readonly code: ErrorCode; readonly message: string }
    }

/**
 * An invalidation carries no snapshot, for it ends the connection that it names.
 */
export type ApplicationEvent =
  | {
      readonly kind: 'snapshot'
      readonly connection: string
      readonly snapshot: ApplicationSnapshot
    }
  | { readonly kind: 'invalidated'; readonly connection: string }

/** Connects on first use. A failed call rejects with the code. */
export interface DesktopClient {
  connect(): Promise<ApplicationSnapshot>
  getIdentity(): Promise<ApplicationIdentity>
  getSnapshot(): Promise<ApplicationSnapshot>
  getConversation(id: string): Promise<ConversationSummary | null>
  syncMessages(): Promise<void>
  getSelfCheck(): Promise<SelfCheckSnapshot>
  writeSelfCheck(): Promise<SelfCheckSnapshot>
  verifySelfCheck(): Promise<SelfCheckSnapshot>
  clearSelfCheck(): Promise<SelfCheckSnapshot>
  subscribe(listener: (event: ApplicationEvent) => void): Promise<() => void>
  disconnect(): Promise<void>
}
