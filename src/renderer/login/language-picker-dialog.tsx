import { loginAsset } from '@quorl/ui-shared/assets'
import { AppTextInput, PrimaryButton } from '@quorl/ui-shared/components'
import { directionOf, type LoginText, type UiLocale } from '@quorl/ui-shared/i18n'
import { R } from '@quorl/ui-shared/theme'
import { useLayoutEffect, useRef, useState } from 'react'
import {
  DesktopDialogHeading,
  DesktopModal,
  Picture,
  stepByArrows,
  useScrollIndicators,
} from '../product-ui/index.ts'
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
  const [draft, setDraft] = useState(value)
  const [query, setQuery] = useState('')
  const list = useRef<HTMLDivElement>(null)
  const items = filterLanguageItems(languagePickerItems(locale, labels), query)
  const checked = items.find(({ code }) => code === draft)

  useLayoutEffect(() => {
    list.current?.querySelector('[aria-checked=true]')?.scrollIntoView({ block: 'nearest' })
  }, [])

  return (
    <DesktopModal
      className="language-picker"
      initialFocus="input"
      insetBackdrop
      aria-labelledby="language-title"
      dir={directionOf(locale)}
      lang={locale}
      onCancel={onDismiss}
      onScrollCapture={useScrollIndicators()}
    >
      <DesktopDialogHeading
        titleId="language-title"
        title={labels.title}
        closeLabel={labels.close}
        onClose={onDismiss}
      />
      <div className="language-search">
        <Picture {...loginAsset('languageSearch')} />
        <AppTextInput
          aria-label={labels.search}
          placeholder={labels.search}
          value={query}
          onChangeText={setQuery}
        />
      </div>
      <div
        ref={list}
        role="radiogroup"
        aria-labelledby="language-title"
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
      <footer>
        <button type="button" onClick={onDismiss}>
          {labels.cancel}
        </button>
        <PrimaryButton
          label={labels.confirm}
          height={44}
          radius={R.md}
          fontSize={15}
          textStyle={{ lineHeight: 20 }}
          onPress={() => onConfirm(draft)}
        />
      </footer>
    </DesktopModal>
  )
}
