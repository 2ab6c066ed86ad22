import { join } from 'node:path'
import { messageOf } from '@quorl/app-core/lib'
import type {
  ApplicationMenu,
  Picture,
  Shell,
  ShellWindow,
  SystemName,
} from '../../../shell/index.ts'
import { type DesktopAppLog, desktopTrace, parsePlayerLog } from '../log/index.ts'
import type { WindowLifecycle } from './lifecycle.ts'
import { windowOptions } from './window-options.ts'

export interface MainWindowOptions {
  readonly shell: Pick<Shell, 'createWindow' | 'exit' | 'workArea'>
  readonly platform: SystemName
  readonly log: Pick<DesktopAppLog, 'flush'>
  readonly lifecycle: Pick<WindowLifecycle, 'close'>
  /** The program's folder, which holds the bridge script. */
  readonly program: string
  readonly entryUrl: string
  readonly isDiagnostics: boolean
  isQuitting(): boolean
  /** Says why there is no page. Settles without waiting for the user. */
  tellFailure(error: unknown): Promise<void>
  readonly icon?: Picture
  readonly menu: ApplicationMenu
  /** Which features the page may offer. */
  readonly switches: readonly string[]
}

const INVITE_FAILED = /^\[desktop-group-invite\] open_failed (ERR_[A-Z0-9_]{1,64})$/

/** Only what has one of these exact forms: a page's console may say anything. */
function traceConsole(line: string): void {
  const player = parsePlayerLog(line)
  if (player) desktopTrace('video.player', { ...player })
  const [, code] = INVITE_FAILED.exec(line) ?? []
  if (code) desktopTrace('group.invite', { stage: 'open-dialog', code })
}

/** Opens the window and loads its page, before which it isn't shown. */
export function openMainWindow(options: MainWindowOptions): ShellWindow {
  const { shell, platform, log, lifecycle, program, entryUrl, isDiagnostics } = options
  const { icon, menu, switches } = options
  const bridge = join(program, 'bridge.js')
  const window = shell.createWindow({
    ...windowOptions(bridge, platform, isDiagnostics ? undefined : shell.workArea),
    // That page draws no title bar.
    ...(isDiagnostics && { frame: true, systemButtons: undefined }),
    icon,
    switches,
    menu,
  })

  /** Without its page or its bridge the program can do nothing, and would be an empty window. */
  async function giveUp(event: string, details: Readonly<Record<string, string>>): Promise<void> {
    console.error(`[desktop] ${event}`, details)
    await options.tellFailure(details.message)
    shell.exit(1)
  }

  window.on('close', lifecycle.close)
  window.on('hide', () => {
    desktopTrace('log', { msg: 'window.hide' })
    void log.flush()
  })
  window.once('ready', () => {
    if (!window.destroyed) window.show()
  })
  window.page.on('console', traceConsole)
  window.page.on('gone', (details) => {
    desktopTrace('proc.renderer-gone', { ...details })
    console.error('[desktop] renderer_gone', details)
  })
  window.page.on('bridgeFailed', ({ path, message }) => giveUp('bridge_failed', { path, message }))
  window.page.load(entryUrl).catch((error: unknown) => {
    // Also where the window is gone by now: an engine that cannot start takes it along.
    if (!options.isQuitting()) return giveUp('window_load_failed', { message: messageOf(error) })
  })
  return window
}
