import { FilePlatformError } from '@quorl/platform-desktop/files'
import { expect, it, vi } from 'vitest'
import type { SchemeHandler } from '../../../../shell/index.ts'
import { installMediaProtocol } from './media-protocol.ts'

it.each([
  [{ method: 'GET' }, 200, undefined, 4],
  [{ method: 'GET', range: 'bytes=1-2' }, 206, 'bytes 1-2/4', 2],
  [{ method: 'HEAD' }, 200, undefined, undefined],
  [{ method: 'GET', range: 'bytes=9-' }, 416, undefined, undefined],
  [{ method: 'POST' }, 405, undefined, undefined],
  [{ method: 'GET', url: 'quorl-media://asset/2' }, 404, undefined, undefined],
])('answers %o with %i', async (asked, status, contentRange, length) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  let handle: SchemeHandler | undefined
  const handleScheme = (_: string, handler: SchemeHandler) => {
    handle = handler
    return () => {}
  }
  const facts = { mime: 'video/mp4', size: 4 }
  installMediaProtocol(
    { handleScheme },
    {
      resourceAttempt: () => undefined,
      async resource(url, range) {
        if (url !== 'quorl-media://asset/1') throw new Error("ENOENT: open '/home/me/secret'")
        if (range === 'bytes=9-') throw new FilePlatformError('ERR_RANGE')
        if (!range) return { ...facts, bytes: new Uint8Array(4), start: 0, end: 4, partial: false }
        return { ...facts, bytes: new Uint8Array(2), start: 1, end: 3, partial: true }
      },
    },
  )

  const answer = await handle?.({ url: 'quorl-media://asset/1', ...asked })
  expect(answer?.status).toBe(status)
  expect(answer?.headers?.['Content-Range']).toBe(contentRange)
  expect(answer?.body?.length).toBe(length)
  expect(JSON.stringify(vi.mocked(console.warn).mock.calls)).not.toContain('secret')
  vi.restoreAllMocks()
})
