import type { Dialogs, FileFilter } from '../api.ts'
import { ShellError } from '../errors.ts'
import { run } from './run.ts'

const CANCELLED = 1

/** No path holds this, though it may hold a line feed. */
const SEPARATOR = '//'

const filterOf = ({ name, extensions }: FileFilter): string =>
  `--file-filter=${name} | ${extensions.flatMap((end) => [`*.${end}`, `*.${end.toUpperCase()}`]).join(' ')}`

/** The program's window, while it has one. */
export interface DialogParent {
  /** Its X11 id. */
  readonly id: string
  /** Has the window that the process opens stay in front of this one. Fails if it opens none. */
  lead(pid: number, signal: AbortSignal): Promise<void>
}

/**
 * Each dialog stays in front of the program's window, and has the program's name as its title where
 * it is given none.
 */
export function createDialogs(name: string, parent: () => DialogParent | undefined): Dialogs {
  async function ask(title = name, ...args: string[]): Promise<string | undefined> {
    const window = parent()
    const attach = window ? ['--modal', `--attach=${window.id}`] : []
    const named = [`--title=${title}`, ...attach, ...args]
    // Who asks for a file goes with this program, however it ends. An error may say why, and stays.
    const bond = args.includes('--error') ? [] : ['setpriv', '--pdeathsig', 'TERM']
    const settings = [
      'CHARSET=UTF-8', // with a language that is not installed, it would refuse all but plain ASCII
      // Neither a window of Wayland nor one of the desktop's portal can be led by the program's.
      'GDK_BACKEND=x11,*',
      'GDK_DEBUG=no-portals',
    ]
    const command = [...settings, ...bond, 'zenity', ...named]
    const life = new AbortController()
    // By itself, zenity attaches no dialog for files.
    const onStart = (pid: number) => void window?.lead(pid, life.signal).catch(() => {})
    const { code, output } = await run('env', command, { onStart }).finally(() => life.abort())
    if (code === CANCELLED) return undefined
    if (code !== 0) throw new ShellError('ERR_SHELL_PROGRAM', `zenity ended with ${code}`)
    // Who confirms before anything is chosen is told of an empty path.
    return output.toString().replace(/\n$/, '') || undefined
  }

  return {
    async open({ multiple = false, filters = [] }) {
      const several = multiple ? ['--multiple', `--separator=${SEPARATOR}`] : []
      const paths = await ask(name, '--file-selection', ...several, ...filters.map(filterOf))
      return multiple ? paths?.split(SEPARATOR) : paths === undefined ? paths : [paths]
    },
    save({ title, path, filters = [] }) {
      const kind = ['--file-selection', '--save', '--confirm-overwrite']
      return ask(title, ...kind, `--filename=${path}`, ...filters.map(filterOf))
    },
    async error(message, detail) {
      await ask(name, '--error', '--no-markup', `--text=${message}\n\n${detail}`)
    },
  }
}
