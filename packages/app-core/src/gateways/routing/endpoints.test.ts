import { expect, it } from 'vitest'
import { lookupTtlMs, pickRoutableEndpoint, storeBaseFrom } from './endpoints.ts'

it.each([
  [[{ host: 's1', http_port: 443 }], 'https://s1'],
  [[{ host: 's1', http_port: 8443 }], 'https://s1:8443'],
  [
    [
      { host: ' LocalHost ', http_port: 443 },
      { host: '127.0.0.1', http_port: 1 },
      null,
      { host: '10.0.0.1', http_port: 1 },
    ],
    'https://10.0.0.1:1',
  ],
  [[{ host: 's1' }, { http_port: 443 }, { host: '[::1]', http_port: 443 }], undefined],
  [undefined, undefined],
])('takes the first store of %j that can be reached', (endpoints, base) => {
  const endpoint = pickRoutableEndpoint(endpoints)
  expect(endpoint && storeBaseFrom(endpoint)).toBe(base)
})

it.each([
  [undefined, 60_000],
  [0, 60_000],
  [10, 30_000],
  [120, 120_000],
  [3_600, 300_000],
])('keeps an answer that says %s s for %d ms', (ttl_seconds, ms) => {
  expect(lookupTtlMs({ ttl_seconds })).toBe(ms)
})
