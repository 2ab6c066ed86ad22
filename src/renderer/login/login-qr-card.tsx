import { PrimaryButton } from '@quorl/ui-shared/components'
import type { LoginText } from '@quorl/ui-shared/i18n'
import { R } from '@quorl/ui-shared/theme'
import type { ReactNode } from 'react'
import { BrandedQrImage } from './branded-qr-image.tsx'
import { hasEnded, type PairLoginView } from './pair-login-binding.ts'
import './login-qr-card.css'

interface LoginQrCardProps {
  /** Without a value the card is empty. */
  value?: string
  label: string
  logo?: string
  busy?: boolean
  /** What lies over the code. */
  children?: ReactNode
}

export const LoginQrCard = ({ value, label, logo, busy, children }: LoginQrCardProps) => (
  <div className="login-qr-card" aria-busy={busy}>
    {value && <BrandedQrImage key={value} value={value} label={label} logo={logo} />}
    {children}
  </div>
)

interface PairLoginQrCardProps {
  login: PairLoginView
  labels: LoginText['pair']
  onRefresh: (attemptId: string) => void
}

/** The code of signing in by phone, which can be renewed once it is of no more use. */
export const PairLoginQrCard = ({
  login: { state, qr, refreshPending },
  labels,
  onRefresh,
}: PairLoginQrCardProps) => (
  <LoginQrCard value={qr} label={labels.scan} busy={refreshPending}>
    {hasEnded(state) && (
      <div className="login-qr-expired">
        <p>{labels.expired}</p>
        <PrimaryButton
          label={labels.refresh}
          height={32}
          radius={R.sm}
          fontSize={14}
          disabled={refreshPending}
          onPress={() => onRefresh(state.attemptId)}
        />
      </div>
    )}
  </LoginQrCard>
)
