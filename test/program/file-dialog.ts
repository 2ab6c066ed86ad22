import { once } from 'node:events'
import type { Desk } from './desk.ts'

/** Gives a file to the dialog that asks for one, be it to open it or to save something there. */
export async function giveFile(
  { desktop }: Desk,
  file: string,
  isDone: () => boolean | Promise<boolean>,
): Promise<void> {
  const shell = (line: string) =>
    once(desktop.run('sh', { args: ['-c', line], stdio: 'ignore' }), 'exit')
  await shell(`printf %s '${file}' | xclip -selection clipboard -i >/dev/null`)
  // The dialog takes keys only once it has the focus.
  for (let tries = 0; tries < 50 && !(await isDone()); tries++) {
    await shell(`wmctrl -x -a zenity && xdotool key ctrl+l key ctrl+a key ctrl+v sleep 0.3 key Return
      sleep 1`)
  }
}
