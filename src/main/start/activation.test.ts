import { EventEmitter } from 'node:events'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { ShellEvents } from '../../shell/index.ts'
import { createActivation } from './activation.ts'

it('brings the window forward once for all who called before it could be shown', () => {
  const activate = vi.fn()
  const shell = new EventEmitter<ShellEvents>()
  const activation = createActivation(shell, { activate })
  shell.emit('secondInstance', ['node', 'main.mjs'])
  shell.emit('activate')
  activation.activate()
  expect(activate).not.toHaveBeenCalled()
  activation.begin()
  activation.begin()
  expect(activate).toHaveBeenCalledOnce()
  shell.emit('activate')
  expect(activate).toHaveBeenCalledTimes(2)
})

it('brings the link of a second start to the login that waits for it', async () => {
  const info = vi.spyOn(console, 'info').mockImplementation(() => {})
  onTestFinished(() => info.mockRestore())
  const shell = new EventEmitter<ShellEvents>()
  const { appLinks } = createActivation(shell, { activate() {} })
  const { result } = appLinks.expect('google', 'attempt-1')
  const link = 'com.tarnholm.kestro:/oauthredirect?state=attempt-1&code=c'
  shell.emit('secondInstance', ['node', 'main.mjs', link])
  shell.emit('secondInstance', ['node', 'main.mjs', link])

  expect(await result).toMatchObject({ kind: 'google', result: { code: 'c' } })
  const outcomes = info.mock.calls.map(([, { outcome }]) => outcome)
  expect(outcomes).toEqual(['delivered', 'unexpected'])
})
