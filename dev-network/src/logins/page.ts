import type { BrowserAnswer, State } from '../state.ts'
import type { Claims } from '../store/gates.ts'

/** A request to a provider, with the fields of its query or form. */
export interface PageCall {
  readonly fields: Readonly<Record<string, string | undefined>>
  readonly state: State
  readonly answer: BrowserAnswer
  idToken(claims: Claims, nonce: string): string
}

export type Page = { readonly status: number } & (
  | { readonly json: object }
  | { readonly html: string }
  | { readonly location: string }
)
