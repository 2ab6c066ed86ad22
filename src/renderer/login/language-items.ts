/*
 * Builds the entries of the language picker and narrows them by a search text. The system entry
 * comes first, then the locales in the order of UI_LOCALES, and filtering keeps that order.
 */
import { type LoginText, localeNamesIn, UI_LOCALES, type UiLocale } from '@quorl/ui-shared/i18n'

export type LanguageChoice = UiLocale | 'system'

export interface LanguageItem {
  readonly code: LanguageChoice
  readonly native: string
  /** Its name in the language of the page. */
  readonly secondary: string
}

export function languagePickerItems(
  locale: UiLocale,
  labels: LoginText['language'],
): LanguageItem[] {
  const { followSystem, automatic } = labels
  const names = localeNamesIn(locale)
  return [
    { code: 'system', native: followSystem, secondary: `${followSystem} · ${automatic}` },
    ...UI_LOCALES.map(({ code, native }) => ({ code, native, secondary: names[code] })),
  ]
}

/**
 * NFKC turns full-width letters into plain ones before the case is dropped, so 'Ｇｅｒｍａｎ' and
 * 'German' both become 'german'. Query and names must both pass through it to match.
 */
const folded = (text: string) => text.normalize('NFKC').toLocaleLowerCase()

export function filterLanguageItems(items: readonly LanguageItem[], query: string): LanguageItem[] {
  const wanted = folded(query).trim()
  return items.filter(
    ({ native, secondary }) =>
      folded(native).includes(wanted) || folded(secondary).includes(wanted),
  )
}
