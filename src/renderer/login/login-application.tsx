import { loginText, type UiLocale } from '@quorl/ui-shared/i18n'
import type { WindowClient, WindowSnapshot } from '../../bridge/index.ts'
import type { PairLoginClient } from '../../bridge/login/index.ts'
import { useController, useStore } from '../state/index.ts'
import { LanguagePickerDialog } from './language-picker-dialog.tsx'
import { createLogin } from './login.ts'
import { PairLoginPage } from './pair-login-page.tsx'
import { useLoginTitleBar } from './use-login-title-bar.ts'
import { WelcomePage } from './welcome-page.tsx'

interface LoginApplicationProps {
  systemLocale: UiLocale
  platform: WindowSnapshot['platform']
  pairLoginApi: PairLoginClient
  windowControls: WindowClient
}

/** What the window shows while nobody is signed in. */
export function LoginApplication({ pairLoginApi, ...rest }: LoginApplicationProps) {
  const control = useController(() => createLogin(pairLoginApi))
  return control && <LoginScreen control={control} {...rest} />
}

interface LoginScreenProps extends Omit<LoginApplicationProps, 'pairLoginApi'> {
  control: ReturnType<typeof createLogin>
}

function LoginScreen({ control, systemLocale, platform, windowControls }: LoginScreenProps) {
  const { login, selectedTheme, themeChosen, language, pickerOpen } = useStore(control.view)
  const locale = language === 'system' ? systemLocale : language
  const labels = loginText(locale)
  const { languageLabel } = labels
  const layout = { titleBar: useLoginTitleBar(windowControls, platform, locale), locale }
  const isRefused =
    login.state.phase === 'failed' && login.state.error.code === 'ERR_PAIR_AUTHORIZATION'

  return (
    <>
      {login.screen === 'welcome' ? (
        <WelcomePage
          {...layout}
          selectedTheme={selectedTheme}
          announceTheme={themeChosen}
          copy={labels.welcome}
          getStartedLabel={labels.text.getStarted}
          languageLabel={languageLabel}
          onThemeChange={control.chooseTheme}
          onGetStarted={control.start}
          onOpenLanguage={control.openPicker}
        />
      ) : (
        <PairLoginPage
          {...layout}
          login={login}
          labels={labels.pair}
          languageLabel={languageLabel}
          failureMessage={isRefused ? labels.pair.failureFallback : labels.t('操作失败，请重试')}
          onBack={control.back}
          onRefresh={control.refresh}
          onOpenLanguage={control.openPicker}
          onDismissFailure={control.dismissFailure}
        />
      )}
      {pickerOpen && (
        <LanguagePickerDialog
          value={language}
          locale={locale}
          labels={labels.language}
          onConfirm={control.chooseLanguage}
          onDismiss={control.closePicker}
        />
      )}
    </>
  )
}
