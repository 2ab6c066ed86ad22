import { shellAsset } from '@quorl/ui-shared/assets'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { memo, useMemo } from 'react'
import type { ForwardTarget } from '../../bridge/chat/index.ts'
import type { LoadState } from '../../bridge/index.ts'
import { Picture, SearchField, stepByArrows, waitingText } from '../product-ui/index.ts'
import type { TargetSection } from './forward-search.ts'
import type { ForwardLabels } from './forward-text.ts'
import {
  MessageForwardAvatar,
  MessageForwardButtons,
  MessageForwardModal,
} from './message-forward-modal.tsx'
import './message-forward-dialog.css'

interface MessageForwardDialogProps {
  results: LoadState<readonly TargetSection[]>
  /** Also those whom a search has hidden. */
  known: ReadonlyMap<string, ForwardTarget>
  chosen: readonly string[]
  query: string
  submitting: boolean
  labels: ForwardLabels['picker']
  locale: UiLocale
  returnFocus?: string
  onQueryChange: (text: string) => void
  /** The same function ever after, or all rows are drawn anew. */
  onToggle: (id: string) => void
  onClose: () => void
  onSubmit: (targetIds: readonly string[]) => void
}

/** Everybody once, where they come first. */
function sectionsOf(results: LoadState<readonly TargetSection[]>): readonly TargetSection[] {
  if (results.status !== 'ready') return []
  const seen = new Set<string>()
  return results.value
    .map(({ source, targets }) => ({
      source,
      targets: targets.filter(({ id }) => !seen.has(id) && seen.add(id)),
    }))
    .filter(({ targets }) => targets.length > 0)
}

/** Where the targets are chosen. */
export function MessageForwardDialog({
  results,
  known,
  chosen,
  query,
  submitting,
  labels,
  locale,
  returnFocus,
  onQueryChange,
  onToggle,
  onClose,
  onSubmit,
}: MessageForwardDialogProps) {
  const sections = useMemo(() => sectionsOf(results), [results])
  const selected = chosen.filter((id) => known.get(id)?.selectable)
  const checked = new Set(selected)

  function feedback() {
    if (results.status === 'loading') return waitingText(labels.loading)
    if (results.status === 'failed') return labels.failed
    if (sections.length > 0) return undefined
    return query.trim() ? labels.noResults : labels.empty
  }

  return (
    <MessageForwardModal
      kind="choose"
      title={labels.title}
      closeLabel={labels.close}
      locale={locale}
      returnFocus={returnFocus}
      initialFocus="input"
      onClose={onClose}
      footer={
        <>
          <p role="status">{labels.selected(selected.length)}</p>
          <MessageForwardButtons
            secondary={labels.cancel}
            primary={submitting ? labels.sending : labels.forward}
            disabled={submitting || selected.length === 0}
            onSecondary={onClose}
            onPrimary={() => onSubmit(selected)}
          />
        </>
      }
    >
      <SearchField
        label={labels.search}
        icon={shellAsset('messageForwardSearch')}
        value={query}
        readOnly={submitting}
        onChangeText={onQueryChange}
      />
      {/* biome-ignore lint/a11y/useSemanticElements: it is a place to scroll in, not a form's part */}
      <div
        role="group"
        aria-label={labels.title}
        aria-busy={results.status === 'loading' || submitting}
        className="forward-targets"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys that scroll and step work here
        tabIndex={0}
        onKeyDown={(event) => stepByArrows(event)}
      >
        <p role="status">{feedback()}</p>
        {sections.map(({ source, targets }) => (
          <section key={source} aria-label={labels[source]}>
            <h3>{labels[source]}</h3>
            {targets.map((target) => (
              <TargetRow
                key={target.id}
                {...target}
                checked={checked.has(target.id)}
                disabled={submitting || !target.selectable}
                onToggle={onToggle}
              />
            ))}
          </section>
        ))}
      </div>
    </MessageForwardModal>
  )
}

interface TargetRowProps extends ForwardTarget {
  checked: boolean
  disabled: boolean
  onToggle: (id: string) => void
}

/** Out of the tab order, because the arrow keys lead through the rows. Drawn anew only if it changed. */
const TargetRow = memo(function TargetRow({
  checked,
  disabled,
  onToggle,
  ...target
}: TargetRowProps) {
  const { id, name } = target
  return (
    // biome-ignore lint/a11y/useSemanticElements: the arrow keys step through buttons
    <button
      type="button"
      role="checkbox"
      className="forward-row"
      aria-checked={checked}
      tabIndex={-1}
      disabled={disabled}
      onClick={() => onToggle(id)}
    >
      <Picture {...shellAsset(checked ? 'messageSelectionChecked' : 'messageSelectionUnchecked')} />
      <MessageForwardAvatar target={target} />
      <bdi data-lines="one">{name}</bdi>
    </button>
  )
})
