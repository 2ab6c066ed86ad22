import { mkdirSync } from 'node:fs'
import { release } from 'node:os'
import { join } from 'node:path'
import { CodeError } from '@quorl/platform-desktop/lib'
import { paths, type Shell, startShell } from '../../shell/index.ts'
import { DesktopAppLog, desktopTrace, installDesktopLog } from '../log/index.ts'
import { installPrivateCa, PRIVATE_CA } from '../security/index.ts'
import { prepareAccountDatabaseDirectory } from '../storage/index.ts'
import { readBuildInfo } from './build-info.ts'

export interface StartOptions {
  readonly useTray: boolean
  readonly isDiagnostics: boolean
  /** For tests, as those of the shell. */
  readonly engineSwitches?: readonly string[]
}

const SANDBOX_SWITCHES = ['--no-sandbox', '--disable-sandbox', '--disable-setuid-sandbox']

/** They would have no effect, but whoever gives them expects the program to run without. */
function refuseSandboxSwitches(): void {
  if (process.argv.some((argument) => SANDBOX_SWITCHES.includes(argument.split('=')[0]))) {
    throw new CodeError('ERR_DESKTOP_SANDBOX_DISABLED')
  }
}

function openLog(profile: string, program: string, { versions }: Shell): DesktopAppLog {
  const { version, commit, logProfile } = readBuildInfo(program)
  const { platform, arch } = process
  const info = () => ({ version, commit, platform, arch, os: release(), ...versions })
  const kind = logProfile === 'test' ? 'test' : 'prod'
  const log = new DesktopAppLog(join(profile, 'app-logs'), kind, info)
  installDesktopLog(log)
  desktopTrace('proc.start', { commit, platform, arch })
  return log
}

/** Opens the program with its window, or brings forward the one that runs already. */
export async function startDesktop(program: string, options: StartOptions): Promise<void> {
  refuseSandboxSwitches()
  if (PRIVATE_CA) installPrivateCa(PRIVATE_CA)
  const profile = join(paths().appData, 'Quorl Desktop')
  mkdirSync(profile, { recursive: true, mode: 0o700 })
  const { engineSwitches } = options
  const shell = await startShell({ name: 'Quorl', id: 'quorl-desktop', profile, engineSwitches })
  if (!shell) return console.info('[desktop] second_instance_forwarded')

  const databases = prepareAccountDatabaseDirectory(profile)
  const log = openLog(profile, program, shell)
  // Loaded while the page's engine starts, which takes longer.
  const { openProgram } = await import('./open-program.ts')
  await openProgram({ ...options, shell, log, profile, databases, program })
}
