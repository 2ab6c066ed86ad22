import { readFileSync } from 'node:fs'
import { release } from 'node:os'
import { join } from 'node:path'
import type { Shell } from '../../shell/index.ts'
import {
  callsOf,
  DesktopAppLog,
  desktopErrorCode,
  desktopTrace,
  installDesktopLog,
} from '../desktop/log/index.ts'

interface BuildInfo {
  readonly version?: string
  readonly commit?: string
  /** "test" for a build that was made to be worked on. */
  readonly logProfile?: string
  /** Whether it was built to be installed, and not to run where it was made. */
  readonly installed?: boolean
}

/** What the build wrote beside the program, as far as it can be read. */
export function readBuildInfo(program: string): BuildInfo {
  try {
    return JSON.parse(readFileSync(join(program, 'build-info.json'), 'utf8')) ?? {}
  } catch {
    return {}
  }
}

/** Something that nobody waited for has failed: no reason to end everything else. */
function reportUnhandled(error: unknown): void {
  const code = desktopErrorCode(error, 'ERR_UNHANDLED')
  // Where it came from, but not its text, which may quote a message or a URL.
  const at = callsOf(error)
  desktopTrace('proc.unhandled', { code })
  console.error('[desktop] unhandled_rejection', { code, at })
}

/** Opens the profile's log and makes it the process's own. */
export function openLog(profile: string, program: string, { versions }: Shell): DesktopAppLog {
  const { version, commit, logProfile, installed } = readBuildInfo(program)
  const { platform, arch } = process
  const info = () => ({ version, commit, platform, arch, os: release(), ...versions })
  const kind = logProfile === 'test' || !installed ? 'test' : 'prod'
  const log = new DesktopAppLog(join(profile, 'app-logs'), kind, info)
  installDesktopLog(log)
  desktopTrace('proc.start', { commit, platform, arch })
  process.on('unhandledRejection', reportUnhandled)
  return log
}
