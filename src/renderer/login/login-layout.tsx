import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import type { ReactNode } from 'react'
import { TitleBar, type TitleBarProps, useScrollIndicators } from '../product-ui/index.ts'
import './login-layout.css'

export interface LoginLayoutProps {
  /** A page without one stands in the settings, and fills what room its surroundings give it. */
  titleBar?: TitleBarProps
  locale: UiLocale
}

interface LoginLayoutContent {
  /** Stays in sight below the content. Pages of the window have their buttons in the content. */
  footer?: ReactNode
  children: ReactNode
}

/** What every page has around it that leads to an account. */
export function LoginLayout({
  titleBar,
  locale,
  footer,
  children,
}: LoginLayoutProps & LoginLayoutContent) {
  const showScrolling = useScrollIndicators()
  if (!titleBar) {
    return (
      <div className="login-pane" {...languageOf(locale)} onScrollCapture={showScrolling}>
        <div>{children}</div>
        {footer && <footer>{footer}</footer>}
      </div>
    )
  }
  return (
    <div className="login-layout" onScrollCapture={showScrolling}>
      <TitleBar {...titleBar} />
      <main {...languageOf(locale)}>{children}</main>
    </div>
  )
}
