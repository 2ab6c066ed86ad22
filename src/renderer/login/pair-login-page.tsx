import type { LoginText } from '@quorl/ui-shared/i18n'
import { LoginFailureDialog } from './login-failure-dialog.tsx'
import { LoginLayout, type LoginLayoutProps } from './login-layout.tsx'
import { LoginNavigation } from './login-navigation.tsx'
import { LoginQrCard } from './login-qr-card.tsx'
import type { PairLoginView } from './pair-login-binding.ts'
import './pair-login-page.css'

interface PairLoginPageProps extends LoginLayoutProps {
  login: PairLoginView
  labels: LoginText['pair']
  languageLabel: string
  failureMessage: string
  onBack: () => void
  onRefresh: (attemptId: string) => void
  onOpenLanguage: () => void
  onDismissFailure: () => void
}

/** The code that a phone with the account scans. */
export function PairLoginPage({
  login: { state, qr, failureOpen, refreshPending },
  labels,
  languageLabel,
  failureMessage,
  onBack,
  onRefresh,
  onOpenLanguage,
  onDismissFailure,
  ...layout
}: PairLoginPageProps) {
  const expired = state.phase === 'expired' ? state.attemptId : undefined
  return (
    <LoginLayout {...layout}>
      <div className="pair-login">
        <h1>Quorl</h1>
        <LoginQrCard
          value={qr}
          expired={expired !== undefined}
          labels={labels}
          refreshPending={refreshPending}
          onRefresh={() => expired && onRefresh(expired)}
        />
        <div className="pair-login-way">
          <p>{labels.scan}</p>
          <p>{labels.scanHint}</p>
        </div>
      </div>
      <LoginNavigation
        backLabel={labels.back}
        languageLabel={languageLabel}
        onBack={onBack}
        onOpenLanguage={onOpenLanguage}
      />
      {failureOpen && (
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
