import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { onTestFinished, vi } from 'vitest'
import { buildProgram } from '../../../tools/build/program.ts'
import { drivePage } from '../../../tools/desktop/drive-page.ts'
import { openTestLauncher } from '../../../tools/desktop/launch.ts'

/** For a machine that is busy with other tests. */
const DEADLINE = { timeout: 20_000, interval: 20 }

let built: Promise<string> | undefined

async function build(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'quorl-program-'))
  process.on('exit', () => rmSync(folder, { recursive: true }))
  await buildProgram(folder, 'src/main/testing/main.ts')
  return folder
}

/** A desktop for one test, on which the whole program can be started as often as it takes. */
export async function openDesktop() {
  built ??= build()
  const folder = await built
  const launcher = await openTestLauncher()
  onTestFinished(launcher.close)
  const profile = join(launcher.home, '.config/Quorl Desktop')

  return {
    ...launcher,
    profile,

    start(args: readonly string[] = [], env: NodeJS.ProcessEnv = {}) {
      const child = launcher.launch(folder, { args, env })
      onTestFinished(() => void child.kill('SIGKILL'))
      const exited = once(child, 'exit').then(([code]) => code)
      const lines: string[] = []
      for (const output of [child.stdout, child.stderr]) {
        if (output) createInterface(output).on('line', (line) => lines.push(line))
      }

      return {
        /** What it has said on its console. */
        lines,
        /** Settles with its code. */
        exited,
        said: (text: string, times = 1) =>
          vi.waitFor(() => {
            const found = lines.filter((line) => line.includes(text))
            if (found.length < times) throw new Error(`"${text}" not in:\n${lines.join('\n')}`)
          }, DEADLINE),
        page: () => vi.waitFor(() => drivePage(join(profile, 'engine')), DEADLINE),
        quit: (): boolean => child.kill('SIGTERM'),
      }
    },
  }
}
