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

export function assertPlatform(): void {
  if (process.platform === 'linux') return
  throw new ShellError('ERR_SHELL_PLATFORM', 'The program runs on Linux with X11 only.')
}

export async function openPlatform(program: ShellOptions): Promise<Platform> {
  const { openLinux } = await import('./linux/index.ts')
  return openLinux(program)
}
