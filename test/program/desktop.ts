/*
 * The program is built once per process, and each desktop gets a launcher and home of its own on
 * which to start that build. A started program's output is gathered line by line, and both `said`
 * and the handling of its end work from those lines and the set of waiting callers. Closing is
 * left to the caller, through `onEnd`.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { buildProgram } from '../../tools/build/program.ts'
import { drivePage } from '../../tools/desktop/drive-page.ts'
import { openTestLauncher } from '../../tools/desktop/launch.ts'

async function build(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'quorl-program-'))
  // Handlers of `exit` cannot wait for anything, so the removal has to be synchronous.
  process.on('exit', () => rmSync(folder, { recursive: true }))
  await buildProgram(folder, 'test/program/main.ts')
  return folder
}

let built: Promise<string> | undefined

/**
 * A desktop of its own, on which the whole program can be started as often as it takes. What `onEnd`
 * is given closes it.
 */
export async function createDesktop(onEnd: (close: () => void) => void, scale?: number) {
  // The promise is kept, not the folder, so that desktops created at the same time share one build
  // instead of each starting their own.
  built ??= build()
  const folder = await built
  const launcher = await openTestLauncher(scale)
  onEnd(launcher.close)
  const profile = join(launcher.home, '.config/Quorl Desktop')

  return {
    ...launcher,
    /** What the build has made. */
    folder,
    profile,

    start(args: readonly string[] = [], env: NodeJS.ProcessEnv = {}, program = folder) {
      const child = launcher.launch(program, { args, env })
      // This is registered after the launcher's close, so a caller that closes in reverse order
      // ends the program before its desktop.
      onEnd(() => void child.kill('SIGKILL'))
      const lines: string[] = []
      const waiting = new Set<{ text: string; resolve(): void; reject(error: Error): void }>()

      for (const output of [child.stdout, child.stderr]) {
        if (!output) continue
        createInterface(output).on('line', (line) => {
          lines.push(line)
          // Entries stay in the set once resolved. A promise settles only once, so later matches
          // and the rejection at the end change nothing for them.
          for (const { text, resolve } of waiting) if (line.includes(text)) resolve()
        })
      }
      // Unlike `exit`, `close` waits until the output streams have ended, so the error below can
      // quote the last lines too.
      const exited = once(child, 'close').then(([code]): number => {
        for (const { text, reject } of waiting) {
          reject(new Error(`It ended without "${text}":\n${lines.join('\n')}`))
        }
        return code
      })

      return {
        pid: child.pid ?? 0,
        /** What it has written to its console. */
        lines,
        /** Settles with its code. */
        exited,
        /** Settles once a line holds the text. */
        said(text: string): Promise<void> {
          // Earlier lines count as well, so a caller cannot miss what was printed before it asked.
          // To wait for a repeated event, the text must differ each time, for instance by a
          // counter.
          if (lines.some((line) => line.includes(text))) return Promise.resolve()
          return new Promise((resolve, reject) => waiting.add({ text, resolve, reject }))
        },
        page: () => drivePage(join(profile, 'engine')),
        quit(): Promise<number> {
          child.kill('SIGTERM')
          return exited
        },
      }
    },
  }
}
