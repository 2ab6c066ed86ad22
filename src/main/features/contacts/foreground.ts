import type { WindowController } from '../../ipc/index.ts'

/** Watches whenever the user looks at the window; `watch` gives what ends it. */
export function whileInForeground(
  window: Pick<WindowController, 'subscribe'>,
  watch: () => () => void,
): () => void {
  let release: (() => void) | undefined

  function leave(): void {
    const leaving = release
    release = undefined
    leaving?.()
  }

  const stop = window.subscribe(({ focused, visible, minimized }) => {
    if (!focused || !visible || minimized) leave()
    else release ??= watch()
  })
  return () => {
    stop()
    leave()
  }
}
