import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { bundleProgram } from '../../../tools/build/bundle.ts'
import { drivePage } from '../../../tools/desktop/drive-page.ts'
import { type Launcher, openTestLauncher } from '../../../tools/desktop/launch.ts'
import { outputOf } from '../../../tools/desktop/shell.ts'
import type { TestProgram } from './program.ts'
import { TEST_SWITCHES } from './switches.ts'

interface Answer {
  readonly id: number
  readonly ok: boolean
  readonly value: unknown
}

export type TestDesktop = Awaited<ReturnType<typeof createDesktop>>

/** A desktop of its own, on which the tests' program can be started. What `onEnd` is given closes it. */
export async function createDesktop(onEnd: (close: () => void) => void, scale?: number) {
  const folder = mkdtempSync(join(tmpdir(), 'quorl-shell-'))
  onEnd(() => rmSync(folder, { recursive: true }))
  await bundleProgram(join(import.meta.dirname, 'program.ts'), folder)
  const launcher = await openTestLauncher(scale)
  onEnd(launcher.close)

  const run: Launcher['run'] = (...program) => {
    const child = launcher.run(...program)
    onEnd(() => void child.kill('SIGKILL'))
    return child
  }

  async function start(...args: string[]) {
    const child = launcher.launch(folder, {
      args: [...TEST_SWITCHES, ...args],
      // The machine's own bus tells of sleep, which a test has to bring about.
      env: { DBUS_SYSTEM_BUS_ADDRESS: launcher.env.DBUS_SESSION_BUS_ADDRESS },
    })
    onEnd(() => void child.kill('SIGKILL'))
    child.stderr?.pipe(process.stderr)
    const calls = new Map<number, PromiseWithResolvers<unknown>>()
    const call = (id: number) => {
      const waiting = Promise.withResolvers<unknown>()
      calls.set(id, waiting)
      return waiting.promise
    }
    const exited = once(child, 'close').then(([code]) => {
      for (const { reject } of calls.values()) reject(new Error(`The program ended with ${code}`))
      return code
    })
    const started = call(0)
    if (child.stdout) {
      createInterface(child.stdout).on('line', (line) => {
        const { id, ok, value }: Answer = JSON.parse(line)
        if (ok) calls.get(id)?.resolve(value)
        else calls.get(id)?.reject(new Error(String(value)))
      })
    }
    await started

    return {
      child,
      exited,
      page: () => drivePage(join(launcher.home, 'profile/engine')),
      /** The function runs in the program, as text: it may use nothing around it. */
      run<A extends unknown[], R>(run: (program: TestProgram, ...args: A) => R, ...values: A) {
        const id = calls.size
        const answered = call(id)
        child.stdin?.write(`${JSON.stringify({ id, code: `${run}`, args: values })}\n`)
        return answered as Promise<Awaited<R>>
      },
    }
  }

  return {
    ...launcher,
    start,
    sh: (command: string) => outputOf({ run }, command),
  }
}
