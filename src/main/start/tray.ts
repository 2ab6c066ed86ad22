import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@quorl/app-core/lib'
import type { MenuItem, Picture, Shell, Tray } from '../../shell/index.ts'

/** The program's icon, as the build has painted it: a square of pixels. */
export function readIcon(program: string): Picture {
  const pixels = readFileSync(join(program, 'icon.rgba'))
  const width = Math.sqrt(pixels.length / 4)
  return { width, height: width, pixels }
}

/** Nothing where the desktop shows no tray icons. */
export async function openTray(
  shell: Pick<Shell, 'createTray'>,
  icon: Picture,
  menu: readonly MenuItem[],
  activate: () => void,
): Promise<Tray | undefined> {
  try {
    const tray = await shell.createTray({ icon, tooltip: 'Quorl', menu })
    tray.on('click', activate)
    return tray
  } catch (error) {
    const message = messageOf(error)
    console.warn('[desktop] tray_unavailable', { code: 'ERR_DESKTOP_TRAY', message })
    return undefined
  }
}
