/*
 * Draws the bar with a back button and a language button, each of which appears when its callback
 * is given. The labels don't decide this: a callback without a label still yields a button.
 */
import { loginAsset } from '@quorl/ui-shared/assets'
import { Picture } from '../product-ui/index.ts'
import './login-navigation.css'

interface LoginNavigationProps {
  backLabel?: string
  languageLabel?: string
  onBack?: () => void
  onOpenLanguage?: () => void
}

export const LoginNavigation = ({
  backLabel,
  languageLabel,
  onBack,
  onOpenLanguage,
}: LoginNavigationProps) => (
  <nav className="login-navigation">
    {onBack && (
      <button type="button" onClick={onBack}>
        <Picture {...loginAsset('loginBack')} />
        {backLabel}
      </button>
    )}
    {onOpenLanguage && (
      <button type="button" className="login-language" onClick={onOpenLanguage}>
        {languageLabel}
      </button>
    )}
  </nav>
)
