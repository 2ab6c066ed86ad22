import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import type { ShellOptions, System } from '../api.ts'
import { identityOf, paths } from '../paths.ts'

const DEFAULTS = '[Default Applications]'

function read(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    // A list that is there but can't be read must not be written over.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    return ''
  }
}

function write(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
}

/** Sets a key in the section of default programs, and leaves all the rest as the user has it. */
export function withDefault(list: string, key: string, value: string): string {
  const lines = list === '' ? [] : list.trimEnd().split('\n')
  const start = lines.indexOf(DEFAULTS)
  if (start === -1) return [...lines, DEFAULTS, `${key}=${value}`, ''].join('\n')
  const next = lines.findIndex((line, index) => index > start && line.startsWith('['))
  const end = next === -1 ? lines.length : next
  const section = lines.slice(start + 1, end).filter((line) => !line.startsWith(`${key}=`))
  const changed = [DEFAULTS, `${key}=${value}`, ...section]
  return [...lines.slice(0, start), ...changed, ...lines.slice(end), ''].join('\n')
}

/** As desktop entries want it. Quotes only where they are needed: not every opener reads them. */
function quoted(argument: string): string {
  const plain = argument.replaceAll('%', '%%')
  return /^[\w%+,./:=@-]+$/.test(plain) ? plain : `"${plain.replace(/["`$\\]/g, '\\$&')}"`
}

/** The same for entries of the program's own that belong to different versions of it. */
const withoutVersion = (entry: string): string => entry.replace(/^(Exec|Icon)=.*\n/gm, '')

/** Makes the program the one that opens links of its own schemes. */
export function appLinks({
  id,
  name,
  icon,
}: ShellOptions): Pick<System, 'isDefaultProtocolClient' | 'setAsDefaultProtocolClient'> {
  const entry = `${id}.desktop`
  const data = process.env.XDG_DATA_HOME || join(homedir(), '.local/share')
  const entryFile = join(data, 'applications', entry)
  const shared = (process.env.XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':')
  const others = shared.map((folder) => join(folder, 'applications', entry))
  const list = join(paths().appData, 'mimeapps.list')
  const typeOf = (scheme: string) => `x-scheme-handler/${scheme}`
  const typesIn = (file: string) => /^MimeType=(.*)$/m.exec(read(file))?.[1].split(';') ?? []

  /** Whether the program has been installed with an entry that opens such links. */
  const isInstalled = (scheme: string): boolean =>
    others.some((file) => {
      try {
        return identityOf(file) !== identityOf(entryFile) && typesIn(file).includes(typeOf(scheme))
      } catch {
        return false // whoever opens links can't read it either
      }
    })

  function isDefaultProtocolClient(scheme: string): boolean {
    const known = read(list).split('\n')
    const isOpener = typesIn(entryFile).includes(typeOf(scheme)) || isInstalled(scheme)
    return isOpener && known.includes(`${typeOf(scheme)}=${entry}`)
  }

  return {
    isDefaultProtocolClient,
    setAsDefaultProtocolClient(scheme) {
      const all = new Set([...typesIn(entryFile).filter(Boolean), typeOf(scheme)])
      const command = [process.execPath, ...process.execArgv, process.argv[1]].map(quoted)
      const lines = [
        '[Desktop Entry]',
        'Type=Application',
        `Name=${name}`,
        `Exec=${command.join(' ')} %u`,
        `Icon=${icon}`,
        `StartupWMClass=${id}`,
        `MimeType=${[...all].join(';')};`,
        '',
      ]
      const own = lines.join('\n')
      // It would hide the installer's, also in menus, which then went on starting this version.
      if (!isInstalled(scheme)) write(entryFile, own)
      else if (withoutVersion(read(entryFile)) === withoutVersion(own)) rmSync(entryFile)
      write(list, withDefault(read(list), typeOf(scheme), entry))
      return true
    },
  }
}
