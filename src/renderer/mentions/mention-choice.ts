/*
 * Keeps what the user is typing behind an "@", which entry is highlighted and whether the list was
 * dismissed. `sync` reads the draft at the caret and passes the trigger to `report`, which updates
 * the store and starts a search when needed. The members themselves stay in the search's store;
 * `listed` and `isOpen` read them afresh on each call.
 */
import type { MentionCandidate } from '../../bridge/groups/index.ts'
import type { OpenChat } from '../chat/index.ts'
import { type MentionQuery, mentionTrigger } from '../chat/index.ts'
import { createStore, latest } from '../state/index.ts'
import type { ComposerMentionInput } from './mention-search.ts'

interface MentionChoiceView {
  /** What is being typed behind an "@". */
  readonly trigger?: MentionQuery
  /** Where the list was closed by hand. It stays closed for that "@". */
  readonly dismissedAt?: number
  /**
   * May lie beyond a list that has since shrunk, so readers have to cap it.
   */
  readonly highlighted: number
}

const isSame = (a?: MentionQuery, b?: MentionQuery): boolean =>
  a?.start === b?.start && a?.end === b?.end && a?.query === b?.query

/** Follows the text and its caret, and looks for those whom the user is about to name. */
export function createMentionChoice(
  { draft }: Pick<OpenChat['thread'], 'draft'>,
  search: ComposerMentionInput,
) {
  const view = createStore<MentionChoiceView>({ highlighted: 0 })

  function report(trigger: MentionQuery | undefined): void {
    const { trigger: before, dismissedAt, highlighted } = view.get()
    if (isSame(trigger, before)) return
    const hasMoved = trigger?.start !== before?.start
    const isNew = hasMoved || trigger?.query !== before?.query
    view.update({
      trigger,
      dismissedAt: hasMoved ? undefined : dismissedAt,
      highlighted: isNew ? 0 : highlighted,
    })
    // Comes after the update, and not when just the end of the trigger differs. An undefined query
    // stops the search.
    if (isNew) search.onQueryChange(trigger?.query)
  }

  const listed = (): readonly MentionCandidate[] => {
    const { candidates } = search.view.get()
    return (candidates?.status !== 'failed' && candidates && latest(candidates)) || []
  }

  return {
    view,
    listed,

    /** Without a caret the user writes nothing here. */
    sync(caret?: number): void {
      const { text, mentions = [] } = draft.get()
      report(caret === undefined ? undefined : mentionTrigger(text, caret, mentions))
    },

    isOpen(): boolean {
      const { trigger, dismissedAt } = view.get()
      const { candidates } = search.view.get()
      return trigger !== undefined && trigger.start !== dismissedAt && candidates !== undefined
    },

    highlight: (highlighted: number) => view.update({ highlighted }),

    // Wraps at both ends: of three entries, -1 from 0 gives (0 - 1 + 3) % 3 = 2. The list must not
    // be empty, as the remainder by 0 is NaN.
    step(by: 1 | -1): void {
      const { length } = listed()
      const now = Math.min(view.get().highlighted, length - 1)
      view.update({ highlighted: (now + by + length) % length })
    },

    dismiss: () => view.update({ dismissedAt: view.get().trigger?.start }),
  }
}
