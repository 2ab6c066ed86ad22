import type { EventEmitter } from 'node:events'
import type { Shell, ShellEvents } from '../../shell/index.ts'
import type { WindowLifecycle } from '../window/index.ts'

export type Quit = ReturnType<typeof createQuit>

/**
 * Holds the first request to quit until everything is closed that was opened, the latest first.
 * What cannot be closed keeps nothing else from saving its own.
 */
export function createQuit(
  shell: EventEmitter<ShellEvents> & Pick<Shell, 'exit' | 'quit'>,
  lifecycle: Pick<WindowLifecycle, 'beginQuit'>,
) {
  const steps: (() => unknown)[] = []
  let state: 'running' | 'closing' | 'closed' = 'running'

  async function close(): Promise<void> {
    let isClean = true
    for (let step = steps.pop(); step; step = steps.pop()) {
      try {
        await step()
      } catch (error) {
        isClean = false
        const message = String(error)
        console.error('[desktop] core_shutdown_failed', { code: 'ERR_CORE_STOP', message })
      }
    }
    if (!isClean) return shell.exit(1)
    state = 'closed'
    shell.quit()
  }

  shell.on('beforeQuit', (event) => {
    if (state === 'closed') return lifecycle.beginQuit()
    event.preventDefault()
    if (state === 'running') {
      state = 'closing'
      void close()
    }
  })

  return {
    get hasBegun(): boolean {
      return state !== 'running'
    },
    closeLater: (step: () => unknown): void => void steps.push(step),
  }
}
