import type { ReactNode } from 'react'
import { TitleBar, type TitleBarProps, useScrollIndicators } from '../product-ui/index.ts'
import { Sidebar, type SidebarProps } from './sidebar.tsx'
import './desktop-shell.css'

interface DesktopShellProps extends TitleBarProps {
  sidebar: SidebarProps
  conversations: ReactNode
  conversationLabel: string
  /** A `DetailsPanel`. */
  details?: ReactNode
  toast?: ReactNode
  /** Over the middle of the whole window, rather than of what the details leave free. */
  toastPlacement?: 'window'
  /** Menus and dialogs. */
  overlays?: ReactNode
  /** Covers everything but the title bar, and nothing below it can be reached meanwhile. */
  mediaViewer?: ReactNode
  children?: ReactNode
}

/** The frame of the window while an account is signed in. */
export function DesktopShell({
  sidebar,
  conversations,
  conversationLabel,
  details,
  toast,
  toastPlacement,
  overlays,
  mediaViewer,
  children,
  ...titleBar
}: DesktopShellProps) {
  const isCovered = mediaViewer !== undefined
  return (
    <div className="desktop-shell" onScrollCapture={useScrollIndicators()}>
      <TitleBar {...titleBar} />
      <div className="shell-body" inert={isCovered}>
        <Sidebar {...sidebar} />
        <section className="shell-conversations" aria-label={conversationLabel}>
          {conversations}
        </section>
        <main className="shell-main">
          <div className="shell-content">{children}</div>
          <div className="shell-toast" data-placement={toastPlacement}>
            {toast}
          </div>
        </main>
        {details}
      </div>
      <div className="shell-overlays" inert={isCovered}>
        {overlays}
      </div>
      {isCovered && <div className="shell-viewer">{mediaViewer}</div>}
    </div>
  )
}
