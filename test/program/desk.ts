import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import type { Page } from 'playwright-core'
import { codeIn } from '../../dev-network/src/phone/screen.ts'
import { memoryOf } from '../../tools/bench/memory.ts'
import { createDesktop } from './desktop.ts'
import { onScreen } from './screen.ts'

/** Takes what has to be done when the test or the measurement is over. */
export type OnEnd = (close: () => void | Promise<void>) => void

interface StartOptions {
  /** How far this computer's clock is ahead. */
  readonly clockOffMs?: number
}

export type Desk = Awaited<ReturnType<typeof openDesk>>
export type Running = Awaited<ReturnType<Desk['start']>>

const runningFirst = (script: string): string =>
  `--import=data:text/javascript,${encodeURIComponent(script)}`

const clockAhead = (ms: number): string =>
  runningFirst(`const { now } = Date; Date.now = () => now() + ${ms}`)

const COLLECT_ON_SIGNAL = `--expose-gc ${runningFirst(`let count = 0
  process.on('SIGUSR2', () => {
    gc({ type: 'major', flavor: 'last-resort' })
    console.log('garbage collected', ++count, 'times')
  })`)}`

/** Somebody's computer, with the real program on it pointed at this network. */
export async function openDesk(net: ServiceNetwork, onEnd: OnEnd, scale?: number) {
  const desktop = await createDesktop(onEnd, scale)
  const file = join(desktop.home, 'services.json')
  writeFileSync(file, JSON.stringify(net.services))

  return {
    desktop,

    async start({ clockOffMs }: StartOptions = {}) {
      const program = desktop.start([], {
        QUORL_SERVICES_FILE: file,
        NODE_OPTIONS: `${COLLECT_ON_SIGNAL} ${clockOffMs ? clockAhead(clockOffMs) : ''}`,
      })
      await program.said('runtime_ready')
      const page = await program.page()
      let collections = 0
      return {
        program,
        ...onScreen(page),

        /** In MiB, without the garbage, which both sides let grow while there is room. */
        async memoryInUse(): Promise<number> {
          process.kill(program.pid, 'SIGUSR2')
          await Promise.all([program.said(`collected ${++collections} times`), page.requestGC()])
          return memoryOf(program.pid, 'Pss_Anon')
        },

        /** No time is left for anything. */
        async kill(): Promise<void> {
          process.kill(program.pid, 'SIGKILL')
          await program.exited
        },
      }
    },
  }
}

/** What a camera reads, once the page shows a sign-in code. */
export async function scanCode(page: Page): Promise<string> {
  await page.getByRole('img', { name: 'Sign in with QR code' }).waitFor()
  const code = codeIn(await page.screenshot())
  if (code === undefined) throw new Error('the code on the screen cannot be read')
  return code
}

/** From the welcome page to the workspace. */
export async function signIn(net: ServiceNetwork, account: PhoneAccount, page: Page) {
  await page.getByRole('button', { name: 'Get started' }).click()
  await net.phone.pair(account, await scanCode(page))
  await page.getByRole('textbox', { name: '搜索' }).waitFor()
}
