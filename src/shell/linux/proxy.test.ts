import { expect, it } from 'vitest'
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
