import type { LoginText } from '@quorl/ui-shared/i18n'
import type { LoginChannel } from '../../bridge/login/index.ts'
import { LoginFailureDialog } from './login-failure-dialog.tsx'
import { LoginLayout, type LoginLayoutProps } from './login-layout.tsx'
import { LoginNavigation } from './login-navigation.tsx'
import { PairLoginQrCard } from './login-qr-card.tsx'
import type { PairLoginView } from './pair-login-binding.ts'
import { PairLoginMethods } from './pair-login-methods.tsx'
import './pair-login-page.css'

interface PairLoginPageProps extends LoginLayoutProps {
  login: PairLoginView
  labels: LoginText['pair']
  languageLabel: string
  failureMessage: string
  appleUnavailableHint?: string
  onBack: () => void
  onRefresh: (attemptId: string) => void
  onOtherLogin: (channel: LoginChannel) => void
  onOpenLanguage: () => void
  onDismissFailure: () => void
}

/** The code that a phone with the account scans, and the ways to sign in without one. */
export function PairLoginPage({
  login,
  labels,
  languageLabel,
  failureMessage,
  appleUnavailableHint,
  onBack,
  onRefresh,
  onOtherLogin,
  onOpenLanguage,
  onDismissFailure,
  ...layout
}: PairLoginPageProps) {
  return (
    <LoginLayout {...layout}>
      <div className="pair-login">
        <h1>Quorl</h1>
        <PairLoginQrCard login={login} labels={labels} onRefresh={onRefresh} />
        <div className="pair-login-way">
          <p>{labels.scan}</p>
          <p>{labels.scanHint}</p>
        </div>
        <PairLoginMethods
          label={labels.otherMethods}
          appleUnavailableHint={appleUnavailableHint}
          onOtherLogin={onOtherLogin}
        />
      </div>
      <LoginNavigation
        backLabel={labels.back}
        languageLabel={languageLabel}
        onBack={onBack}
        onOpenLanguage={onOpenLanguage}
      />
      {login.failureOpen && (
        <LoginFailureDialog
          title={labels.failureTitle}
          message={failureMessage}
          confirm={labels.confirm}
          locale={layout.locale}
          onDismiss={onDismissFailure}
        />
      )}
    </LoginLayout>
  )
}
