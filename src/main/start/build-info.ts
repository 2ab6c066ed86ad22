import { readFileSync } from 'node:fs'
import { join } from 'node:path'

export interface BuildInfo {
  readonly version?: string
  readonly commit?: string
  /** "test" for a build that was made to be worked on. */
  readonly logProfile?: string
}

/** What the build wrote beside the program, as far as it can be read. */
export function readBuildInfo(program: string): BuildInfo {
  try {
    return JSON.parse(readFileSync(join(program, 'build-info.json'), 'utf8')) ?? {}
  } catch {
    return {}
  }
}
