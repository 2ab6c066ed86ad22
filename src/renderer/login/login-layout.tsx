import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import { type MouseEvent, type ReactNode, useLayoutEffect, useRef } from 'react'
import {
  focusIfLost,
  TitleBar,
  type TitleBarProps,
  useScrollIndicators,
} from '../product-ui/index.ts'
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

/** A double click is for the button that it began on, not for what has come in its place since. */
function useDoubleClickGuard() {
  const began = useRef<Element | null>(null)
  return (event: MouseEvent<HTMLElement>) => {
    const button = (event.target as Element).closest('button')
    if (event.detail < 2) began.current = button
    else if (button !== began.current) event.stopPropagation()
  }
}

/** What every page has around it that leads to an account. */
export function LoginLayout({
  titleBar,
  locale,
  footer,
  children,
}: LoginLayoutProps & LoginLayoutContent) {
  const showScrolling = useScrollIndicators()
  const guard = useDoubleClickGuard()
  // A page often comes in place of the button that has led to it.
  useLayoutEffect(() => focusIfLost('.login-layout > main'))
  if (!titleBar) {
    return (
      <div
        className="login-pane"
        {...languageOf(locale)}
        onClickCapture={guard}
        onScrollCapture={showScrolling}
      >
        <div>{children}</div>
        {footer && <footer>{footer}</footer>}
      </div>
    )
  }
  return (
    <div className="login-layout" onScrollCapture={showScrolling}>
      <TitleBar {...titleBar} />
      <main {...languageOf(locale)} tabIndex={-1} onClickCapture={guard}>
        {children}
      </main>
    </div>
  )
}
