/*
 * Renders a tree into the root element and prepares the document for it. The theme variables and
 * the focus ring's listeners are set before the first render, so the tree never shows without
 * them.
 */
import { DesktopTypography } from '@quorl/ui-shared/components'
import { themeVariables } from '@quorl/ui-shared/theme'
import { type ReactNode, useLayoutEffect } from 'react'
import { createRoot } from 'react-dom/client'
import { keepRingForKeyboard } from './focus-ring.ts'
import './base.css'

/** Marks the document while the page stands. */
function Ready({ children }: { children: ReactNode }) {
  // Layout effects run child first and before the browser paints, so the mark is set after those
  // of the tree within.
  useLayoutEffect(() => {
    const { dataset } = document.documentElement
    dataset.runtimeReady = 'true'
    return () => {
      delete dataset.runtimeReady
    }
  }, [])
  return children
}

export function mountRenderer(tree: ReactNode): void {
  const element = document.getElementById('root')
  if (!element) throw new Error('ERR_DESKTOP_ROOT_UNAVAILABLE')
  for (const [name, value] of Object.entries(themeVariables)) {
    document.documentElement.style.setProperty(name, value)
  }
  keepRingForKeyboard()
  const root = createRoot(element, {
    // Takes the place of React's own report for errors that no boundary has caught.
    onUncaughtError(error) {
      const details = { code: 'ERR_RENDER', message: String(error) }
      console.error('[desktop-renderer] render_failed', details)
    },
  })
  root.render(
    <DesktopTypography>
      <Ready>{tree}</Ready>
    </DesktopTypography>,
  )
  // Unmounting lets the effects clean up, among them the one that holds the application's
  // subscription.
  addEventListener('pagehide', () => root.unmount(), { once: true })
}
