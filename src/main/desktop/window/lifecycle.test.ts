import { EventEmitter } from 'node:events'
import { expect, it } from 'vitest'
import type { ShellWindow } from '../../../shell/index.ts'
import { createWindowLifecycle } from './lifecycle.ts'

function openLifecycle() {
  const done: string[] = []
  const windows: (EventEmitter & { page: EventEmitter; destroyed: boolean })[] = []
  const lifecycle = createWindowLifecycle(() => {
    const act = (name: string) => () => void done.push(name)
    const window = Object.assign(new EventEmitter(), {
      page: new EventEmitter(),
      destroyed: false,
      minimized: true,
      destroy() {
        window.destroyed = true
        done.push('destroy')
      },
      ...Object.fromEntries(
        ['show', 'hide', 'focus', 'minimize', 'restore'].map((name) => [name, act(name)]),
      ),
    })
    windows.push(window)
    return window as unknown as ShellWindow
  })
  const close = () => {
    const event = new Event('close', { cancelable: true })
    lifecycle.close(event)
    return event.defaultPrevented
  }
  return { lifecycle, windows, close, since: () => done.splice(0) }
}

it('hides the window where a tray brings it back, and minimises it elsewhere', () => {
  const { lifecycle, close, since } = openLifecycle()
  lifecycle.ensure()
  expect([close(), lifecycle.closeBehavior, since()]).toEqual([true, 'minimize', ['minimize']])
  let hasPanel = true
  lifecycle.setTray(() => hasPanel)
  expect([close(), lifecycle.closeBehavior, since()]).toEqual([true, 'hide-to-tray', ['hide']])
  hasPanel = false
  expect([close(), lifecycle.closeBehavior, since()]).toEqual([true, 'minimize', ['minimize']])
  lifecycle.activate()
  expect(since()).toEqual(['restore', 'show', 'focus'])
})

it('makes another window for one that is gone or whose page has crashed', () => {
  const { lifecycle, windows, close, since } = openLifecycle()
  lifecycle.activate()
  windows[0].destroyed = true
  lifecycle.activate()
  expect(windows).toHaveLength(2)
  windows[1].page.emit('gone')
  expect(close()).toBe(false)
  since()
  lifecycle.activate()
  lifecycle.activate()
  expect(windows).toHaveLength(3)
  expect(since().filter((name) => name === 'destroy')).toHaveLength(1)
})

it('lets the window close at the end, and makes none any more', () => {
  const { lifecycle, windows, close, since } = openLifecycle()
  lifecycle.ensure()
  lifecycle.beginQuit()
  expect([close(), since()]).toEqual([false, []])
  lifecycle.activate()
  expect(lifecycle.ensure).toThrow('ERR_DESKTOP_STOPPED')
  expect(windows).toHaveLength(1)
})
