// Whatever is imported here is loaded before the page's engine starts, which everybody waits for.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { inspect } from 'node:util'
import { assertPlatform, paths, startShell, systemLanguage } from '../../shell/index.ts'
import { APPLICATION } from './application.ts'
import type { ProgramOptions } from './open-program.ts'

/** They would have no effect, but whoever gives them expects the program to run without. */
const SANDBOX_SWITCH = /^--(no-sandbox|disable-sandbox|disable-setuid-sandbox)(=|$)/

const LEAST_NODE = 24

/** What tests have otherwise, and `npm start` in a container. No switch or setting does the same. */
export interface TestPorts extends Pick<ProgramOptions, 'web'> {
  readonly engineSwitches?: readonly string[]
}

/** Opens the program with its window, or brings forward the one that runs already. */
async function startDesktop(program: string, { engineSwitches, web }: TestPorts): Promise<void> {
  const { argv, platform } = process
  assertPlatform(platform)
  if (process.getuid?.() === 0) {
    throw new Error('As root, its page would have no sandbox: start the program as another user.')
  }
  if (argv.some((argument) => SANDBOX_SWITCH.test(argument))) {
    throw new Error('ERR_DESKTOP_SANDBOX_DISABLED')
  }
  const { appId, executableName, languages, productName: name, profileName } = APPLICATION
  const profile = join(process.env.QUORL_PROFILES || paths(platform).appData, profileName)
  const id = platform === 'win32' ? appId : executableName
  const language = systemLanguage(languages)
  try {
    if (Number.parseInt(process.versions.node, 10) < LEAST_NODE) {
      throw new Error(`Quorl needs Node.js ${LEAST_NODE} or later: this is ${process.version}.`)
    }
    mkdirSync(profile, { recursive: true, mode: 0o700 })
    const icon = join(program, 'icon.png')
    const shell = await startShell({ name, id, icon, profile, language, engineSwitches })
    if (!shell) return console.info('[desktop] second_instance_forwarded')

    const { openProgram } = await import('./open-program.ts')
    const useTray = !argv.includes('--no-tray')
    const isDiagnostics = argv.includes('--diagnostics')
    await openProgram({ shell, platform, profile, program, useTray, isDiagnostics, web })
  } catch (error) {
    const { tellFailure } = await import('./tell-failure.ts')
    await tellFailure(profile, error)
    throw error
  }
}

/**
 * The program's entry: a start that fails ends it, and says why. `program` is the folder that the
 * build has made.
 */
export function runDesktop(program: string, testPorts: TestPorts = {}): void {
  inspect.defaultOptions.breakLength = Number.POSITIVE_INFINITY // each event is one line
  startDesktop(program, testPorts).catch((error: unknown) => {
    console.error('[desktop] startup_failed', { message: String(error) })
    process.exit(1)
  })
}
