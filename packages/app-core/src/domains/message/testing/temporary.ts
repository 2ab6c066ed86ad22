/*
 * Gives each caller an installation in a new directory of its own, so tests share no files, and
 * removes it when the test finishes.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { createInstallation } from './account.ts'

/** An installation that is gone after the test. */
export function temporaryInstallation() {
  const directory = mkdtempSync(join(tmpdir(), 'quorl-timeline-'))
  onTestFinished(() => rmSync(directory, { recursive: true, force: true }))
  return createInstallation(directory)
}
