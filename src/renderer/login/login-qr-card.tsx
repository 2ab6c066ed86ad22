import { PrimaryButton } from '@quorl/ui-shared/components'
import type { LoginText } from '@quorl/ui-shared/i18n'
import { R } from '@quorl/ui-shared/theme'
import { BrandedQrImage } from './branded-qr-image.tsx'
import './login-qr-card.css'

interface LoginQrCardProps {
  /** Without a value the card is empty. */
  value?: string
  expired: boolean
  labels: LoginText['pair']
  refreshPending: boolean
  onRefresh: () => void
}

export const LoginQrCard = ({
  value,
  expired,
  labels,
  refreshPending,
  onRefresh,
}: LoginQrCardProps) => (
  <div className="login-qr-card" aria-busy={refreshPending}>
    {value && <BrandedQrImage key={value} value={value} label={labels.scan} />}
    {expired && (
      <div className="login-qr-expired">
        <p>{labels.expired}</p>
        <PrimaryButton
          label={labels.refresh}
          height={32}
          radius={R.sm}
          fontSize={14}
          disabled={refreshPending}
          onPress={onRefresh}
        />
      </div>
    )}
  </div>
)
