/*
 * Lets the user search for a language and pick one in a dialog. A click sets a draft, and an arrow
 * key clicks the button that stepByArrows returns, so both take the same way. The draft reaches
 * the caller through onConfirm when the primary button is pressed; cancelling or closing calls
 * onDismiss and drops it.
 */
import { loginAsset } from '@quorl/ui-shared/assets'
import type { LoginText, UiLocale } from '@quorl/ui-shared/i18n'
import { useLayoutEffect, useRef, useState } from 'react'
import { DesktopDialog, Picture, SearchField, stepByArrows } from '../product-ui/index.ts'
import { filterLanguageItems, type LanguageChoice, languagePickerItems } from './language-items.ts'
import './language-picker-dialog.css'

interface LanguagePickerDialogProps {
  value: LanguageChoice
  locale: UiLocale
  labels: LoginText['language']
  onConfirm: (choice: LanguageChoice) => void
  onDismiss: () => void
}

export function LanguagePickerDialog({
  value,
  locale,
  labels,
  onConfirm,
  onDismiss,
}: LanguagePickerDialogProps) {
  // The prop is read at mount alone, so a later change of it leaves the draft as it is.
  const [draft, setDraft] = useState(value)
  const [query, setQuery] = useState('')
  const list = useRef<HTMLDivElement>(null)
  const items = filterLanguageItems(languagePickerItems(locale, labels), query)
  // Undefined when the search hides the draft. The first shown button then takes tabIndex 0, so
  // that Tab still reaches the group; with no items at all, the map has nothing to run on and
  // items[0] isn't read. Confirming still hands over the hidden draft.
  const checked = items.find(({ code }) => code === draft)

  // Runs once, after mount and before the browser paints, so the list opens at the draft without a
  // visible jump. The search is still blank then, so the checked button is in the list.
  useLayoutEffect(() => {
    list.current?.querySelector('[aria-checked=true]')?.scrollIntoView({ block: 'nearest' })
  }, [])

  return (
    <DesktopDialog
      title={labels.title}
      closeLabel={labels.close}
      locale={locale}
      className="language-picker"
      initialFocus="input"
      secondary={{ label: labels.cancel, onPress: onDismiss }}
      primary={{ label: labels.confirm, onPress: () => onConfirm(draft) }}
      onClose={onDismiss}
    >
      <SearchField label={labels.search} value={query} onChangeText={setQuery} />
      <div
        ref={list}
        role="radiogroup"
        aria-label={labels.title}
        className="language-list"
        onKeyDown={(event) => stepByArrows(event, { wraps: true })?.click()}
      >
        {items.map(({ code, native, secondary }) => (
          // biome-ignore lint/a11y/useSemanticElements: a radio button can't hold two lines of text
          <button
            key={code}
            type="button"
            role="radio"
            aria-checked={code === draft}
            tabIndex={code === (checked ?? items[0]).code ? 0 : -1}
            onClick={() => setDraft(code)}
          >
            <Picture {...loginAsset(code === draft ? 'languageSelected' : 'languageUnselected')} />
            <span>
              <span>
                <bdi lang={code === 'system' ? locale : code}>{native}</bdi>
              </span>
              <span>{secondary}</span>
            </span>
          </button>
        ))}
      </div>
    </DesktopDialog>
  )
}
