import { networkInterfaces } from 'node:os'
import {
  createDesktopLifecycle,
  createDesktopNotifications,
  type NetworkSample,
} from '@quorl/platform-desktop/lifecycle'
import type { Shell } from '../../../shell/index.ts'

/** All addresses by which others reach the machine. They change with a VPN or another Wi-Fi. */
export const interfacesOf = (found: ReturnType<typeof networkInterfaces>): string =>
  Object.entries(found)
    .flatMap(([name, addresses = []]) =>
      addresses
        .filter(({ internal }) => !internal)
        .map(({ family, address }) => `${name}:${family}:${address}`),
    )
    .sort()
    .join('|')

/** What the system tells the program, and how the program calls for the user. */
export function createDesktopPlatform(
  { power, notifications, system }: Pick<Shell, 'notifications' | 'power' | 'system'>,
  focusWindow: () => void,
) {
  const readNetwork = (): NetworkSample => ({
    onlineHint: system.isOnline(),
    interfaces: interfacesOf(networkInterfaces()),
  })
  const { lifecycle, systemLifecycle, attachWindow, beginQuit, dispose } = createDesktopLifecycle(
    power,
    readNetwork,
  )
  const notices = createDesktopNotifications(notifications, focusWindow)

  return {
    /** What every account core is given. */
    ports: { lifecycle, systemLifecycle },
    notifications: notices,
    attachWindow,
    beginQuit,
    close(): void {
      notices.dispose()
      dispose()
    },
  }
}
