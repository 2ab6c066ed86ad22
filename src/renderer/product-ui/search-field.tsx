import { loginAsset } from '@quorl/ui-shared/assets'
import { AppTextInput } from '@quorl/ui-shared/components'
import { isEnter } from './enter-key.ts'
import { Picture, type PictureProps } from './picture.tsx'
import './search-field.css'

interface SearchFieldProps {
  /** Its name, which it also shows while it is empty. */
  label: string
  icon?: PictureProps
  value: string
  readOnly?: boolean
  onChangeText: (text: string) => void
  /** Enter, unless an input method takes it. */
  onEnter?: () => void
}

/** The main process takes no longer one, and would leave the search without an answer. */
const LONGEST_SEARCH = 4096

export const SearchField = ({
  label,
  icon = loginAsset('languageSearch'),
  onEnter,
  ...rest
}: SearchFieldProps) => (
  <div className="search-field">
    <Picture {...icon} />
    <AppTextInput
      {...rest}
      aria-label={label}
      placeholder={label}
      maxLength={LONGEST_SEARCH}
      autoCapitalize="none"
      autoCorrect="off"
      spellCheck={false}
      onKeyDown={(event) => {
        if (isEnter(event)) onEnter?.()
      }}
    />
  </div>
)
