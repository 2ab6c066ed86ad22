import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { promisify } from 'node:util'
import { expect, it, onTestFinished } from 'vitest'
import { parseSettings, routesOf } from './proxy.ts'

const SETTINGS = `org.gnome.system.proxy ignore-hosts ['localhost', '10.0.0.0/8', '*.lan']
org.gnome.system.proxy mode 'manual'
org.gnome.system.proxy.http host 'web.proxy'
org.gnome.system.proxy.http port 8080
org.gnome.system.proxy.https host ''
org.gnome.system.proxy.https port 0
org.gnome.system.proxy.socks host 'socks.proxy'
org.gnome.system.proxy.socks port 1080`

it.each([
  ['http://a.org', 'PROXY web.proxy:8080; SOCKS5 socks.proxy:1080'],
  ['wss://a.org', 'SOCKS5 socks.proxy:1080'],
  ['http://nas.lan', 'DIRECT'],
  ['http://10.1.2.3:8000', 'DIRECT'],
  ['http://notlan', 'PROXY web.proxy:8080; SOCKS5 socks.proxy:1080'],
])('finds the way to %s', (origin, routes) => {
  expect(routesOf(parseSettings(SETTINGS), origin)).toBe(routes)
  expect(routesOf(parseSettings(SETTINGS.replace('manual', 'none')), origin)).toBe('DIRECT')
})

it.each([
  ['socks5h', 1],
  ['socks4a', 0], // nothing here speaks that
])('starts where programs are told of a proxy by %s', async (kind, expected) => {
  let visits = 0
  const proxy = createServer((socket) => {
    visits++
    socket.destroy()
  }).listen(0, '127.0.0.1')
  onTestFinished(async () => {
    await proxy[Symbol.asyncDispose]()
  })
  await once(proxy, 'listening')
  const { port } = proxy.address() as AddressInfo
  const start = `
    import { followSystemProxy } from '${import.meta.dirname}/proxy.ts'
    await followSystemProxy()
    await fetch('http://127.0.0.2:8080').catch(() => {})`
  const env = { ALL_PROXY: `${kind}://127.0.0.1:${port}` }
  await promisify(execFile)(process.execPath, ['--input-type=module', '-e', start], { env })
  expect(visits).toBe(expected)
})
