import type { Shell, ShellOptions } from './api.ts'
import { ShellError } from './errors.ts'
import type { AdoptWindow } from './native-window.ts'

/** All that differs from one system to the next. */
export interface Platform
  extends Pick<
    Shell,
    | 'clipboard'
    | 'createTray'
    | 'dialogs'
    | 'locale'
    | 'notifications'
    | 'power'
    | 'ready'
    | 'safe'
    | 'setBadge'
    | 'system'
  > {
  readonly adoptWindow: AdoptWindow
}

export async function openPlatform(program: ShellOptions): Promise<Platform> {
  if (process.platform !== 'linux') {
    throw new ShellError(
      'ERR_SHELL_PLATFORM',
      'Windows and services of the desktop are there for Linux with X11 only.',
    )
  }
  const { openLinux } = await import('./linux/index.ts')
  return openLinux(program)
}
