import { text, type UiLocale } from '@quorl/ui-shared/i18n'
import { useEffect, useState } from 'react'
import type { WindowClient, WindowSnapshot } from '../../bridge/index.ts'
import { EmptyState, waitingText } from '../product-ui/index.ts'
import { LoginLayout } from './login-layout.tsx'
import { useLoginTitleBar } from './use-login-title-bar.ts'
import './waiting-page.css'

interface WaitingPageProps {
  windowControls: WindowClient
  platform: WindowSnapshot['platform']
  locale: UiLocale
}

const PATIENCE_MS = 1000

/** Until it is known who is signed in. As a rule that is at once, and nothing of this is seen. */
export function WaitingPage(props: WaitingPageProps) {
  const [isLate, setIsLate] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setIsLate(true), PATIENCE_MS)
    return () => clearTimeout(timer)
  }, [])
  return isLate && <LatePage {...props} />
}

/** The keyring may be asking for its password, for as long as the user lets it. */
function LatePage({ windowControls, platform, locale }: WaitingPageProps) {
  return (
    <LoginLayout titleBar={useLoginTitleBar(windowControls, platform, locale)} locale={locale}>
      <div className="waiting-page">
        <EmptyState hint={waitingText(text(locale, '请稍候…'))} />
      </div>
    </LoginLayout>
  )
}
