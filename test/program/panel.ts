import { once } from 'node:events'
import { join } from 'node:path'
import { bundleProgram } from '../../tools/build/bundle.ts'
import type { Launcher } from '../../tools/desktop/launch.ts'

/** Gives the desktop a panel that shows tray icons. It ends with the desktop. */
export async function openPanel({ home, launch }: Launcher) {
  // A program of its own, since only the desktop's user is let onto its bus.
  const folder = join(home, 'panel-tool')
  await bundleProgram(join(import.meta.dirname, 'panel-tool.ts'), folder)
  const { stdin, stdout } = launch(folder)
  if (!stdin || !stdout) throw new Error('The panel has no pipes.')
  await once(stdout, 'data')
  return {
    clickIcon: () => stdin.write('click\n'),
    /** An entry of the icon's menu, counted from 1. */
    choose: (entry: number) => stdin.write(`${entry}\n`),
  }
}
