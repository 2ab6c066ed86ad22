import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import type { ReactNode } from 'react'
import { TitleBar, type TitleBarProps, useScrollIndicators } from '../product-ui/index.ts'
import './login-layout.css'

export interface LoginLayoutProps {
  titleBar: TitleBarProps
  locale: UiLocale
}

/** What every page has around it while nobody is signed in. */
export function LoginLayout({
  titleBar,
  locale,
  children,
}: LoginLayoutProps & { children: ReactNode }) {
  return (
    <div className="login-layout" onScrollCapture={useScrollIndicators()}>
      <TitleBar {...titleBar} />
      <main {...languageOf(locale)}>{children}</main>
    </div>
  )
}
