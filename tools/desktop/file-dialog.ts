import { once } from 'node:events'
import type { Launcher } from './launch.ts'

/**
 * The dialog takes keys only while it has the focus, and asks whoever copied the path for it in its own
 * time. So the path is copied back out of it before it is confirmed, until the dialog has gone.
 */
const SCRIPT = `
copy() { printf %s "$1" | xclip -selection clipboard -i >/dev/null; }
confirmed=
for try in $(seq 50); do
  if wmctrl -x -a zenity; then
    copy "$1"
    xdotool search --class zenity | grep -qx "$(xdotool getactivewindow)" &&
      xdotool key ctrl+l key ctrl+a key ctrl+v sleep 0.3 && copy - &&
      xdotool key ctrl+a key ctrl+c sleep 0.2 &&
      [ "$(xclip -selection clipboard -o)" = "$1" ] && xdotool key Return && confirmed=yes
  elif [ "$confirmed" ]; then
    exit 0
  fi
  sleep 0.5
done
exit 1`

/** Gives a path to the dialog that asks for one, be it to open a file or to save something there. */
export async function giveFile({ run }: Pick<Launcher, 'run'>, path: string): Promise<void> {
  const giving = run('sh', { args: ['-c', SCRIPT, 'give-file', path], stdio: 'ignore' })
  const [code] = await once(giving, 'exit')
  if (code !== 0) throw new Error(`No file dialog takes ${path}`)
}
