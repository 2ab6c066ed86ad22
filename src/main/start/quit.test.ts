import { EventEmitter } from 'node:events'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { ShellEvents } from '../../shell/index.ts'
import { createQuit } from './quit.ts'

/** A shell that asks before it quits, and writes down what is done. */
function openShell() {
  const done: string[] = []
  const events = new EventEmitter<ShellEvents>()
  const shell = Object.assign(events, {
    quit() {
      const event = new Event('beforeQuit', { cancelable: true })
      events.emit('beforeQuit', event)
      if (event.defaultPrevented) return
      events.emit('willQuit')
      done.push('quit')
    },
    exit: (code: number) => void done.push(`exit ${code}`),
  })
  const quit = createQuit(shell, { beginQuit: () => void done.push('window may close') })
  quit.releaseAtEnd(() => done.push('tray'))
  return { shell, quit, done }
}

it('quits once, when all is closed in the reverse order of its opening', async () => {
  const { shell, quit, done } = openShell()
  const account = Promise.withResolvers<void>()
  quit.closeLater(() => done.push('storage'))
  quit.closeLater(async () => {
    await account.promise
    done.push('account')
  })
  shell.quit()
  shell.quit()
  expect([done, quit.hasBegun]).toEqual([[], true])
  account.resolve()
  await vi.waitFor(() => expect(done).toContain('quit'))
  expect(done).toEqual(['account', 'storage', 'window may close', 'tray', 'quit'])
})

it('still closes the rest after something that cannot be closed, and ends with a failure', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => error.mockRestore())
  const { shell, quit, done } = openShell()
  quit.closeLater(() => done.push('log'))
  quit.closeLater(() => done.push('storage'))
  quit.closeLater(() => Promise.reject(new Error('ERR_CORE_STOP_FAILED')))
  shell.quit()
  await vi.waitFor(() => expect(done).toContain('exit 1'))
  expect(done).toEqual(['storage', 'log', 'tray', 'exit 1'])
  expect(error.mock.calls).toEqual([
    [
      '[desktop] core_shutdown_failed',
      { code: 'ERR_CORE_STOP', message: 'Error: ERR_CORE_STOP_FAILED' },
    ],
  ])
})
