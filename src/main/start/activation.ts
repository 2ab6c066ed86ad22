import type { EventEmitter } from 'node:events'
import { createAppLinkRouter, findAppLinkArgument } from '@quorl/platform-desktop/login'
import type { ShellEvents } from '../../shell/index.ts'
import type { WindowLifecycle } from '../desktop/window/index.ts'

/** Whatever calls for the window: a second start, a link, a notification, the icon in the tray. */
export function createActivation(
  shell: EventEmitter<ShellEvents>,
  lifecycle: Pick<WindowLifecycle, 'activate'>,
) {
  const appLinks = createAppLinkRouter()
  let isReady = false
  let isPending = false

  function activate(): void {
    if (isReady) lifecycle.activate()
    else isPending = true
  }

  function receiveAppLink(link: string | null): void {
    if (link !== null) console.info('[desktop] app_link', { outcome: appLinks.deliver(link) })
    activate()
  }

  shell.on('activate', activate)
  shell.on('openUrl', (event, url) => {
    event.preventDefault()
    receiveAppLink(url)
  })
  shell.on('secondInstance', (argv) => receiveAppLink(findAppLinkArgument(argv)))

  return {
    appLinks,
    activate,
    /** The program can show its window now, and does so for those who have called already. */
    begin(): void {
      isReady = true
      if (isPending) lifecycle.activate()
      isPending = false
    },
  }
}
