import type { ShellOptions } from '../api.ts'
import type { Platform } from '../platform.ts'
import { openDisplay } from './display.ts'
import { adoptWindow } from './window.ts'

/** Linux with X11: the window through the X server, the services through D-Bus. */
export async function openLinux(program: ShellOptions): Promise<Platform> {
  const display = await openDisplay()

  return {
    adoptWindow: (pid, look, onState) => adoptWindow(display, program, pid, look, onState),
    close() {
      display.x.terminate()
    },
  } as Platform
}
