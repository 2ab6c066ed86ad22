/*
 * Checks how the message domain's ports are filled in and used: a required one throws until it is
 * configured, while diagnostics may be absent or fail without stopping the caller.
 */
import { expect, it, vi } from 'vitest'
import { createMessageDeps } from './dependencies.ts'
import { memoryStorage } from './session/testing/storage.ts'

it('says what is missing, and takes what comes later', () => {
  const deps = createMessageDeps()
  expect(deps.chatKv).toThrow(/\[ERR_CORE_PORT_MISSING\] 消息域依赖 kv 未装配/)

  const { kv, secure } = memoryStorage()
  deps.configureMessageDeps({ kv })
  // Merged with the first call, so kv must still be there afterwards.
  deps.configureMessageDeps({ secure })
  expect([deps.chatKv(), deps.chatSecure()]).toEqual([kv, secure])
})

it('lets no diagnostic break the work that it tells of', () => {
  const deps = createMessageDeps()
  deps.chatDiag('receive', 'info', 'nobody listens')
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  deps.configureMessageDeps({ diag: vi.fn().mockThrow(new Error('the log is full')) })
  deps.chatDiag('receive', 'info', 'the log is full')
  // Only the port that throws causes a warning; the earlier call, without a port, passes silently.
  expect(warn).toHaveBeenCalledOnce()
  warn.mockRestore()
})
