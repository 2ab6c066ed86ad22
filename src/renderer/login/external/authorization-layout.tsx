import { loginText } from '@quorl/ui-shared/i18n'
import { Fragment, type ReactNode } from 'react'
import { LoginLayout, type LoginLayoutProps } from '../login-layout.tsx'
import { LoginNavigation } from '../login-navigation.tsx'
import './authorization-layout.css'

/** Where the ways out of a page lead. The settings have their own way back, and no languages. */
export interface LoginPageProps extends LoginLayoutProps {
  onBack: () => void
  onOpenLanguage?: () => void
}

interface AuthorizationLayoutProps extends LoginPageProps {
  /** Decides how much room there is around the message. */
  phase: string
  visual?: ReactNode
  title: ReactNode
  description: ReactNode
  /** Which ways out the window shows above the message. */
  navigation?: 'all' | 'language' | 'none'
  /** The buttons. */
  children?: ReactNode
}

/** A page that says where signing in stands, with what can be done about it. */
export function AuthorizationLayout({
  phase,
  visual,
  title,
  description,
  navigation = 'all',
  onBack,
  onOpenLanguage,
  children,
  ...layout
}: AuthorizationLayoutProps) {
  const { languageLabel, browser } = loginText(layout.locale)
  const isWindow = layout.titleBar !== undefined
  // New ones for each phase: a second press is not for what stands in the same place by then.
  const actions = children && <Fragment key={phase}>{children}</Fragment>
  return (
    <LoginLayout {...layout} footer={actions}>
      <div className="authorization" data-phase={phase}>
        {visual}
        <div className="authorization-message" aria-live="polite">
          <h1>{title}</h1>
          <p>{description}</p>
        </div>
        {isWindow && actions && <div className="authorization-actions">{actions}</div>}
      </div>
      {isWindow && navigation !== 'none' && (
        <LoginNavigation
          backLabel={browser.back}
          languageLabel={languageLabel}
          onBack={navigation === 'all' ? onBack : undefined}
          onOpenLanguage={onOpenLanguage}
        />
      )}
    </LoginLayout>
  )
}
