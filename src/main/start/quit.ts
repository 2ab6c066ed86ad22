import type { EventEmitter } from 'node:events'
import type { Shell, ShellEvents } from '../../shell/index.ts'
import type { WindowLifecycle } from '../desktop/window/index.ts'

/**
 * Holds the first request to quit until everything is closed that was opened, the latest first.
 * What cannot be closed keeps nothing else from saving its own.
 */
export function createQuit(
  shell: EventEmitter<ShellEvents> & Pick<Shell, 'exit' | 'quit'>,
  lifecycle: Pick<WindowLifecycle, 'beginQuit'>,
) {
  const steps: (() => unknown)[] = []
  const releases: (() => void)[] = []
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
    if (isClean) {
      state = 'closed'
      return shell.quit()
    }
    try {
      release()
    } finally {
      shell.exit(1)
    }
  }

  function release(): void {
    for (const step of releases.splice(0)) step()
    console.info('[desktop] resources_released')
  }

  shell.once('willQuit', release)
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
    /** For what is needed until the very end, however that comes. These run in their order. */
    releaseAtEnd: (...more: (() => void)[]): void => void releases.push(...more),
  }
}
