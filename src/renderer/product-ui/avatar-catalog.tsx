/*
 * Shows a list of pictures as toggle buttons, or a waiting text or a retry button while there is
 * no list. The load state decides which of these is drawn, and the entries are grouped before they
 * become options. The section handles the arrow keys for all options, and only one option can be
 * reached with Tab. Nothing chosen is kept here: a click reports the id, and the owner passes it
 * back as `selectedId`.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import type { KeyboardEvent } from 'react'
import type { AvatarCatalogEntry, LoadState } from '../../bridge/index.ts'
import { Picture } from './picture.tsx'
import { stepByArrows } from './step-by-arrows.ts'
import { waitingText } from './waiting-text.tsx'
import './avatar-catalog.css'

interface AvatarCatalogProps {
  catalog: LoadState<readonly AvatarCatalogEntry[]>
  selectedId?: string
  /** Of each picture. */
  size: number
  disabled?: boolean
  labels: {
    /** What can be chosen here. */
    list: string
    loading: string
    retry: string
    /** Puts a heading over each kind of picture, and counts them one by one. */
    category?: (name: string) => string
    /** The position counts from 1. */
    option: (category: string, position: number) => string
  }
  onSelect: (id: string) => void
  onRetry: () => void
}

/** All arrows lead from one picture to the next or back, as they do among radio buttons. */
function step(event: KeyboardEvent<HTMLElement>): void {
  // The direction is read at each key press from the section's computed style, so it also follows
  // one inherited from the page.
  const isRtl = getComputedStyle(event.currentTarget).direction === 'rtl'
  const [next, previous] = isRtl ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft']
  // Turns sideways arrows into vertical ones. From left to right, ArrowRight becomes ArrowDown;
  // from right to left, ArrowLeft does. For other keys the result is undefined.
  const key = { [next]: 'ArrowDown', [previous]: 'ArrowUp' }[event.key]
  stepByArrows(event, { key })
}

/** The built-in pictures, to choose one of. */
export function AvatarCatalog({
  catalog,
  selectedId,
  size,
  disabled = false,
  labels,
  onSelect,
  onRetry,
}: AvatarCatalogProps) {
  const entries = catalog.status === 'ready' ? catalog.value : []
  // Without `labels.category` each entry gets the key undefined, so all land in one group without
  // a heading. Positions restart at 1 in each group: with two groups of 3 and 2 pictures, the last
  // one is number 2, not 5.
  const groups = Map.groupBy(entries, ({ category }) => labels.category && category.id)
  // Falls back to the first picture if none is selected or the selected one isn't in the catalog.
  // Otherwise no option would have tabIndex 0, and Tab would pass the list by.
  const inTabOrder = entries.find(({ id }) => id === selectedId) ?? entries[0]

  return (
    <section
      className="avatar-catalog"
      aria-label={labels.list}
      aria-busy={catalog.status === 'loading'}
      tabIndex={-1}
      onKeyDown={step}
    >
      {catalog.status === 'loading' && <p role="status">{waitingText(labels.loading)}</p>}
      {catalog.status === 'failed' && (
        <button
          type="button"
          className="avatar-retry"
          onClick={({ currentTarget }) => {
            currentTarget.parentElement?.focus() // the button is about to go
            // Comes after the focus has moved to the section, which can take it because of its
            // tabIndex of -1.
            onRetry()
          }}
        >
          {labels.retry}
        </button>
      )}
      {[...groups].map(([kind, options]) => (
        <div key={kind ?? ''} style={{ gridTemplateColumns: `repeat(auto-fill, ${size + 16}px)` }}>
          {labels.category && <h3>{labels.category(options[0].category.name)}</h3>}
          {options.map(({ id, displayUrl, category }, index) => (
            <AvatarOption
              key={id}
              id={id}
              src={displayUrl}
              size={size}
              label={labels.option(category.name, index + 1)}
              selected={id === selectedId}
              disabled={disabled}
              inTabOrder={id === inTabOrder?.id}
              onSelect={() => onSelect(id)}
            />
          ))}
        </div>
      ))}
    </section>
  )
}

interface AvatarOptionProps {
  id: string
  src: string
  size: number
  label: string
  selected: boolean
  /**
   * The button stays clickable for the browser, so the click handler has to check this itself.
   */
  disabled: boolean
  inTabOrder: boolean
  onSelect: () => void
}

const AvatarOption = ({
  id,
  src,
  size,
  label,
  selected,
  disabled,
  inTabOrder,
  onSelect,
}: AvatarOptionProps) => (
  <button
    type="button"
    className="avatar-option"
    data-avatar-id={id}
    aria-label={label}
    aria-pressed={selected}
    aria-disabled={disabled} // which keeps the focus
    tabIndex={inTabOrder ? 0 : -1}
    onClick={() => disabled || onSelect()}
  >
    <Picture src={src} width={size} height={size} />
    {selected && <Picture {...shellAsset('groupCreateSelected')} className="avatar-selected" />}
  </button>
)
