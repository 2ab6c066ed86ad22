import { inspect } from 'node:util'
import { desktopErrorCode, desktopTrace } from '../log/index.ts'
import { startDesktop } from './start-desktop.ts'

/** The program's entry: a start that fails ends it, and says why. */
export function runDesktop(program: string, engineSwitches?: readonly string[]): void {
  inspect.defaultOptions.breakLength = Number.POSITIVE_INFINITY // each event is one line
  // Something that nobody waited for has failed: no reason to end everything else.
  process.on('unhandledRejection', (error) => {
    const code = desktopErrorCode(error, 'ERR_UNHANDLED')
    desktopTrace('proc.unhandled', { code })
    // Where it came from, but not its text, which may quote a message or a URL.
    const at = error instanceof Error ? error.stack?.match(/(?<=^ {4}at ).*/gm) : undefined
    console.error('[desktop] unhandled_rejection', { code, at })
  })

  const has = (name: string) => process.argv.includes(name)
  const options = { useTray: !has('--no-tray'), isDiagnostics: has('--diagnostics') }
  startDesktop(program, { ...options, engineSwitches }).catch((error: unknown) => {
    console.error('[desktop] startup_failed', { message: String(error) })
    process.exit(1)
  })
}
