import type { BridgeResult } from './records.ts'
import { type Checked, id, variants } from './rules.ts'

/** A picture as the page names it. The grant stands for a file that the user has picked. */
export const isAvatarChoice = variants('kind', {
  default: {},
  builtin: { id },
  local: { grant: id },
})

/** What forms with a picture can be asked besides the rest. */
export const onAvatars = {
  catalog: { handle: id },
  pick: { handle: id },
  release: { handle: id, grant: id },
}

export type AvatarChoice = Checked<typeof isAvatarChoice>

/** A picture that a form has taken, and where the page finds it. */
export type AvatarSelection = Exclude<AvatarChoice, { kind: 'default' }> & {
  readonly displayUrl: string
}
export type AvatarDraft = Extract<AvatarChoice, { kind: 'default' }> | AvatarSelection

export interface AvatarCatalogEntry {
  readonly id: string
  readonly displayUrl: string
  readonly category: { readonly id: string; readonly name: string }
}

export type AvatarPickResult =
  | { readonly kind: 'cancelled' }
  | { readonly kind: 'rejected'; readonly issue: 'too-large' | 'unreadable' }
  | { readonly kind: 'selected'; readonly avatar: Extract<AvatarSelection, { kind: 'local' }> }

/** The pictures that the user can choose from in a form. */
export interface AvatarsClient {
  catalog(): Promise<BridgeResult<readonly AvatarCatalogEntry[]>>
  pick(): Promise<BridgeResult<AvatarPickResult>>
  /** Lets go of a picked file that was not taken. */
  release(grant: string): Promise<BridgeResult>
}
