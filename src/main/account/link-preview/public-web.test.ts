import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { describe, expect, it, onTestFinished } from 'vitest'
import { AUTHORITY, LOCALHOST } from '../../desktop/security/testing/authority.ts'
import { createPublicWeb } from './public-web.ts'
import { openWeb, PUBLIC } from './testing/web.ts'

const KIB = 1024
const { signal } = new AbortController()

const HOSTS = {
  'a.example': [PUBLIC],
  'inner.example': ['10.0.0.1', '::1', 'fe80::1', 'fc00::1', '::ffff:93.184.215.14'],
  'both.example': ['192.168.0.1', PUBLIC, '10.0.0.1'],
}

async function openPages() {
  const { web, reached } = await openWeb(HOSTS, ({ url = '' }, response) => {
    const { pathname, searchParams } = new URL(url, 'http://a.example')
    const [, kind, rest = ''] = pathname.split('/')
    if (kind === 'to')
      return response.writeHead(302, { location: searchParams.get('url') ?? '' }).end()
    if (kind === 'hops') {
      const location = rest === '0' ? '/page/1' : `/hops/${Number(rest) - 1}`
      return response.writeHead(307, { location }).end()
    }
    if (kind === 'nowhere') return response.writeHead(302).end('<title>A</title>')
    const type = kind === 'plain' ? 'text/plain' : 'Text/HTML; charset=utf-8'
    response.setHeader('content-type', type)
    if (kind === 'said') response.setHeader('content-length', Number(rest) * KIB)
    response.write(Buffer.alloc(Number(rest) * KIB))
    response.end(searchParams.get('more') ?? '')
  })
  return { ...createPublicWeb(web), reached }
}

describe('connects to nothing but public addresses', () => {
  it.each([
    'http://inner.example/',
    'http://127.0.0.1/',
    'http://2130706433/',
    'http://0x7f.1/',
    'http://[::1]/',
    'http://[::ffff:a00:1]/',
    'http://[64:ff9b::a00:1]/',
    'http://[2002:a00:1::]/',
    'https://169.254.169.254/latest',
    'http://me:secret@a.example/',
    'http://me@a.example/',
    'ftp://a.example/',
  ])('%s', async (url) => {
    const { fetchPublicPreview, reached } = await openPages()
    const refused = { code: 'ERR_PREVIEW_URL' }
    await expect(fetchPublicPreview(url, 'page', signal)).rejects.toMatchObject(refused)
    expect(reached).toEqual([])
    const redirect = `http://a.example/to?url=${encodeURIComponent(url)}`
    await expect(fetchPublicPreview(redirect, 'image', signal)).rejects.toMatchObject(refused)
    expect(reached).toEqual([`${PUBLIC} 80`])
  })
})

it('takes the public one of several addresses', async () => {
  const { fetchPublicPreview, reached } = await openPages()
  await fetchPublicPreview('http://both.example:8080/page/1', 'page', signal)
  expect(reached).toEqual([`${PUBLIC} 8080`])
})

it('follows five redirects', async () => {
  const { fetchPublicPreview } = await openPages()
  const get = (path: string) => fetchPublicPreview(`http://a.example${path}`, 'page', signal)
  expect(await get('/hops/4')).toHaveLength(KIB)
  await expect(get('/hops/5')).rejects.toMatchObject({ code: 'ERR_PREVIEW_REDIRECT' })
  expect(await get('/nowhere')).toBeUndefined()
})

it.each([
  ['page', '/page/200', 64 * KIB],
  ['page', '/page/1', KIB],
  ['page', '/said/5000', undefined],
  ['page', '/plain/1', undefined],
  ['image', '/page/300', 300 * KIB],
  ['image', '/page/300?more=1', 'ERR_PREVIEW_SIZE'],
  ['image', '/said/400', undefined],
] as const)('reads no more than it needs: the %s %s', async (wanted, path, outcome) => {
  const { fetchPublicPreview } = await openPages()
  const body = fetchPublicPreview(`http://a.example${path}`, wanted, signal)
  expect(
    await body.then(
      (bytes) => bytes?.length,
      ({ code }) => code,
    ),
  ).toBe(outcome)
})

it('believes a certificate only for the name that was asked for', async () => {
  const before = getCACertificates('default')
  onTestFinished(() => setDefaultCACertificates(before))
  setDefaultCACertificates([AUTHORITY])
  const hosts = { localhost: [PUBLIC], 'a.example': [PUBLIC] }
  const names: unknown[] = []
  const { web, reached } = await openWeb(
    hosts,
    ({ socket }, response) => {
      names.push(Object(socket).servername)
      response.setHeader('content-type', 'text/html').end('hello')
    },
    LOCALHOST,
  )
  const { fetchPublicPreview } = createPublicWeb(web)
  expect(String(await fetchPublicPreview('https://localhost/', 'page', signal))).toBe('hello')
  for (const url of ['https://a.example/', `https://${PUBLIC}/`]) {
    const refused = { code: 'ERR_TLS_CERT_ALTNAME_INVALID' }
    await expect(fetchPublicPreview(url, 'page', signal)).rejects.toMatchObject(refused)
  }
  expect([names, reached]).toEqual([['localhost'], Array(3).fill(`${PUBLIC} 443`)])
})

it('fails where a server changes the protocol', async () => {
  const { web } = await openWeb(HOSTS, ({ socket }) => {
    socket.write('HTTP/1.1 101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: a\r\n\r\n')
  })
  const page = createPublicWeb(web).fetchPublicPreview('http://a.example/', 'page', signal)
  await expect(page).rejects.toMatchObject({ code: 'ERR_NETWORK' })
})

it('ends a request that nobody waits for any more', async () => {
  const closed = Promise.withResolvers<void>()
  const { web } = await openWeb(HOSTS, ({ socket }, response) => {
    socket.on('close', closed.resolve)
    response.setHeader('content-type', 'text/html').write('<title>')
    ending.abort(new Error('ERR_ENDED'))
  })
  const ending = new AbortController()
  const { fetchPublicPreview } = createPublicWeb(web)
  await expect(fetchPublicPreview('http://a.example/', 'page', ending.signal)).rejects.toThrow()
  await closed.promise
})
