import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@quorl/app-core/lib'
import type { MenuItem, Picture, Shell, SystemName, Tray } from '../../shell/index.ts'
import { APPLICATION } from './application.ts'

/** The program's icon, as the build has painted it: a square of pixels. Nothing if it is missing. */
export function readIcon(program: string): Picture | undefined {
  try {
    const pixels = readFileSync(join(program, 'icon.rgba'))
    const width = Math.sqrt(pixels.length / 4)
    return width > 0 && Number.isInteger(width) ? { width, height: width, pixels } : undefined
  } catch {
    return undefined
  }
}

/** Nothing where there is no icon, or the desktop shows none. */
export async function openTray(
  shell: Pick<Shell, 'createTray'>,
  platform: SystemName,
  icon: Picture | undefined,
  menu: readonly MenuItem[],
  activate: () => void,
): Promise<Tray | undefined> {
  try {
    if (!icon) throw new Error('ERR_DESKTOP_TRAY_ICON_EMPTY')
    const tray = await shell.createTray({ icon, tooltip: APPLICATION.productName, menu })
    if (platform !== 'darwin') tray.on('click', activate) // on a Mac it opens the menu
    tray.on('doubleClick', activate)
    return tray
  } catch (error) {
    const message = messageOf(error)
    console.warn('[desktop] tray_unavailable', { code: 'ERR_DESKTOP_TRAY', message })
    return undefined
  }
}
