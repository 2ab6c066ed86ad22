/*
 * Chooses what a signed-out window shows: the external login page, the welcome page or the pairing
 * page, with the language picker on top while it is open. LoginApplication obtains the control,
 * and LoginScreen reads its view from the store and hands its methods to the pages as callbacks.
 * What they change comes back as a new view, from which locale, labels and page are derived
 * afresh.
 */
import { loginText, type UiLocale } from '@quorl/ui-shared/i18n'
import type { ErrorCode, WindowClient, WindowSnapshot } from '../../bridge/index.ts'
import type { ExternalLoginClient, PairLoginClient } from '../../bridge/login/index.ts'
import { useController, useStore } from '../state/index.ts'
import { ExternalLoginPage } from './external/external-login-page.tsx'
import { LanguagePickerDialog } from './language-picker-dialog.tsx'
import { createLogin } from './login.ts'
import { PairLoginPage } from './pair-login-page.tsx'
import { useLoginTitleBar } from './use-login-title-bar.ts'
import { WelcomePage } from './welcome-page.tsx'

interface LoginApplicationProps {
  systemLocale: UiLocale
  platform: WindowSnapshot['platform']
  pairLoginApi: PairLoginClient
  /** Where it is missing, the phone's code is the only way. */
  externalLoginApi?: ExternalLoginClient
  windowControls: WindowClient
}

/** What the window shows while nobody is signed in. */
export function LoginApplication({ pairLoginApi, ...rest }: LoginApplicationProps) {
  const control = useController(() => createLogin(pairLoginApi, rest.externalLoginApi))
  // Nothing is rendered until useController yields a control, so LoginScreen can rely on having
  // one.
  return control && <LoginScreen control={control} {...rest} />
}

/**
 * The pairing API is left out because the control already wraps it. The external one stays, since
 * its page takes it as a prop and the Apple hint depends on its channels.
 */
interface LoginScreenProps extends Omit<LoginApplicationProps, 'pairLoginApi'> {
  control: ReturnType<typeof createLogin>
}

function LoginScreen({
  control,
  systemLocale,
  platform,
  externalLoginApi,
  windowControls,
}: LoginScreenProps) {
  const { login, external, selectedTheme, themeChosen, language, pickerOpen } = useStore(
    control.view,
  )
  // The view keeps 'system' as the choice, so that the picker can show it as checked; texts need a
  // real locale. With 'system' and a systemLocale of 'de', the labels are German.
  const locale = language === 'system' ? systemLocale : language
  const labels = loginText(locale)
  const { languageLabel } = labels
  // The title bar comes from a hook, so it is built ahead of the branches, on each render,
  // whichever page follows.
  const layout = { titleBar: useLoginTitleBar(windowControls, platform, locale), locale }
  // In any phase but 'failed' there is no code, and failureMessage below falls to the general
  // text.
  const failure = login.state.phase === 'failed' ? login.state.error.code : undefined
  const { failureFallback, keyringMissing } = labels.pair
  // Codes with a text of their own. One that isn't listed, such as ERR_PAIR_TRANSPORT, gives
  // undefined and gets the general message through the ?? below.
  const failureMessages: Readonly<Partial<Record<ErrorCode, string>>> = {
    ERR_PAIR_AUTHORIZATION: failureFallback,
    ERR_SECURE_STORAGE_UNAVAILABLE: keyringMissing,
  }
  // After 'completed' the external page gives way, yet the welcome page asks for 'idle', so the
  // pairing page stands there until the external state moves on.
  const hasExternal = external.phase !== 'idle' && external.phase !== 'completed'

  return (
    <>
      {externalLoginApi && hasExternal ? (
        <ExternalLoginPage
          {...layout}
          state={external}
          api={externalLoginApi}
          onBack={control.returnToPairing}
          onOpenLanguage={control.openPicker}
        />
      ) : login.screen === 'welcome' && external.phase === 'idle' ? (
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
          failureMessage={(failure && failureMessages[failure]) ?? labels.t('操作失败，请重试')}
          appleUnavailableHint={
            externalLoginApi?.channels.apple.available ? undefined : labels.browser.appleUnavailable
          }
          onBack={control.back}
          onRefresh={control.refresh}
          onOtherLogin={control.chooseMethod}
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
