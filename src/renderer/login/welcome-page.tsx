import { loginAsset } from '@quorl/ui-shared/assets'
import { PrimaryButton } from '@quorl/ui-shared/components'
import { type LoginText, WELCOME_THEMES, type WelcomeTheme } from '@quorl/ui-shared/i18n'
import { R } from '@quorl/ui-shared/theme'
import { LoginLayout, type LoginLayoutProps } from './login-layout.tsx'
import './welcome-page.css'

interface WelcomePageProps extends LoginLayoutProps {
  selectedTheme: WelcomeTheme
  /** The turning of the pages by itself is not worth telling. */
  announceTheme?: boolean
  copy: LoginText['welcome']
  getStartedLabel: string
  languageLabel: string
  onThemeChange?: (theme: WelcomeTheme) => void
  /** Without it, the page is no more than a picture. */
  onGetStarted?: () => void
  onOpenLanguage?: () => void
}

export function WelcomePage({
  selectedTheme,
  announceTheme = false,
  copy,
  getStartedLabel,
  languageLabel,
  onThemeChange,
  onGetStarted,
  onOpenLanguage,
  ...layout
}: WelcomePageProps) {
  const shown = (theme: WelcomeTheme) => ({ 'data-shown': theme === selectedTheme })
  return (
    <LoginLayout {...layout}>
      <div className="welcome" inert={!onGetStarted}>
        <div className="welcome-art" aria-hidden>
          {WELCOME_THEMES.map((theme) => (
            <img
              key={theme}
              {...shown(theme)}
              src={loginAsset(theme).src}
              alt=""
              draggable={false}
            />
          ))}
        </div>
        <div className="welcome-content">
          <div className="welcome-copy" aria-live={announceTheme ? 'polite' : 'off'} aria-atomic>
            {WELCOME_THEMES.map((theme) => (
              <section key={theme} {...shown(theme)} aria-hidden={theme !== selectedTheme}>
                <h1>{copy[theme].title}</h1>
                <p>{copy[theme].description}</p>
              </section>
            ))}
          </div>
          <div className="welcome-dots">
            {WELCOME_THEMES.map((theme) => (
              <button
                key={theme}
                type="button"
                aria-label={copy[theme].title}
                aria-current={theme === selectedTheme}
                onClick={() => onThemeChange?.(theme)}
              />
            ))}
          </div>
          <PrimaryButton
            label={getStartedLabel}
            height={48}
            radius={R.md}
            style={{ width: 360 }}
            onPress={onGetStarted}
          />
          <button type="button" className="welcome-language" onClick={onOpenLanguage}>
            {languageLabel}
          </button>
        </div>
      </div>
    </LoginLayout>
  )
}
