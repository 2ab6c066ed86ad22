import type { MentionCandidate } from '../../bridge/groups/index.ts'
import type { LoadState } from '../../bridge/index.ts'
import type { Store } from '../state/index.ts'

export interface MentionSearchView {
  /** Whose names fit. Missing while nobody is looked for. */
  readonly candidates?: LoadState<readonly MentionCandidate[]>
  /** Somebody to name who was chosen elsewhere. Each request has an id of its own. */
  readonly insertRequest?: { readonly id: number; readonly candidate: MentionCandidate }
}

/** Who looks for the members of a group. */
export interface ComposerMentionInput {
  readonly view: Store<MentionSearchView>
  /** Without a query nobody is looked for any more. */
  onQueryChange(query?: string): void
  onRetry(): void
  /** The end of the list is near. It is said more than once. */
  onReachEnd(): void
}
