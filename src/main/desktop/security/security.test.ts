import { once } from 'node:events'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { PageRequest } from '../../../shell/index.ts'
import { installPrivateCa } from './private-ca.ts'
import { rendererFiles } from './renderer-files.ts'
import { secureSession } from './secure-session.ts'
import { AUTHORITY, LOCALHOST } from './testing/authority.ts'

it('lets a page load the files of the program and what was granted to it', () => {
  const setFilter = vi.fn<(filter: (request: PageRequest) => boolean) => void>()
  const session = { setFilter }
  const passes = (url: string, type: PageRequest['type'] = 'other', pageId = 1) =>
    setFilter.mock.lastCall?.[0]({ url, type, pageId })
  const files = rendererFiles('/opt/a program')
  const page = 'file:///opt/a%20program/page.html'
  const [avatar, media] = ['quorl-avatar://a/1', 'quorl-media://asset/1']

  secureSession(session, files)
  expect([passes(page), passes(avatar, 'image'), passes(media, 'media')]).toEqual([
    true,
    false,
    false,
  ])
  expect(
    [`${page}?a`, `${page}#a`, 'file:///opt/a%20program/main.mjs', 'https://quorl.example'].some(
      (url) => passes(url, 'image'),
    ),
  ).toBe(false)

  secureSession(
    session,
    files,
    (url) => url === avatar,
    (url, pageId) => url === media && pageId === 2,
  )
  expect([passes(avatar, 'image'), passes(avatar, 'media'), passes(avatar)]).toEqual([
    true,
    false,
    false,
  ])
  expect([1, 2].map((pageId) => passes(media, 'media', pageId))).toEqual([false, true])
  expect(passes(media, 'other', 2)).toBe(false)
})

it("trusts the deployment's own authority besides the public ones", async () => {
  const before = getCACertificates('default')
  onTestFinished(() => setDefaultCACertificates(before))
  const server = createServer(LOCALHOST, (_, response) => response.end('hello'))
  onTestFinished(() => void server.close())
  await once(server.listen(0, 'localhost'), 'listening')
  const url = `https://localhost:${(server.address() as AddressInfo).port}`

  await expect(fetch(url)).rejects.toThrow()
  installPrivateCa(AUTHORITY)
  expect(await (await fetch(url)).text()).toBe('hello')
  expect(getCACertificates('default').length).toBeGreaterThan(100)
})
