import type { Dialogs, Shell, ShellOptions, SystemName } from './api.ts'
import { ShellError } from './errors.ts'
import type { AdoptWindow } from './native-window.ts'

/** All that differs from one system to the next. */
export interface Platform
  extends Pick<
    Shell,
    | 'clipboard'
    | 'createTray'
    | 'dialogs'
    | 'notifications'
    | 'power'
    | 'ready'
    | 'safe'
    | 'setBadge'
    | 'system'
  > {
  readonly adoptWindow: AdoptWindow
  /** Settles once the user has logged out. */
  readonly ended: Promise<void>
}

export function assertPlatform(platform: string): asserts platform is SystemName {
  if (platform === 'linux') return
  throw new ShellError('ERR_DESKTOP_PLATFORM', 'The program runs on Linux with X11 only.')
}

export async function openPlatform(program: ShellOptions): Promise<Platform> {
  const { openLinux } = await import('./linux/index.ts')
  return openLinux(program)
}

/** For a program that has no window, and may never get one. */
export async function openDialogs(name: string): Promise<Dialogs> {
  const { createDialogs } = await import('./linux/index.ts')
  return createDialogs(name, () => undefined)
}
