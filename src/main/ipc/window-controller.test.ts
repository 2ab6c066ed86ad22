/*
 * Drives a controller over a bare event emitter whose flags the test sets by hand, which decides
 * both what the window says of itself and when.
 */
import { EventEmitter } from 'node:events'
import { expect, it, vi } from 'vitest'
import type { ShellWindow } from '../../shell/index.ts'
import { createProductWindow } from './window-controller.ts'

it('tells how the window is now and after each change, and drives it while it is there', () => {
  const maximize = vi.fn()
  const window = Object.assign(new EventEmitter(), {
    destroyed: false,
    maximized: false,
    maximize,
  })
  const controller = createProductWindow(
    window as unknown as ShellWindow,
    'linux',
    () => 'minimize',
  )
  const heard: boolean[] = []
  const release = controller.subscribe(({ maximized }) => heard.push(maximized))

  controller.execute({ operation: 'setMaximized', value: true })
  // The mocked maximize changes nothing, so the flag is set before the event: the snapshot is read
  // while the event is handled.
  window.maximized = true
  window.emit('maximize')
  release()
  // Comes after the release, so heard stays at two entries.
  window.emit('unmaximize')
  window.destroyed = true

  expect(heard).toEqual([false, true])
  expect(maximize).toHaveBeenCalledOnce()
  expect(() => controller.execute({ operation: 'minimize' })).toThrow('ERR_WINDOW_CLOSED')
})
