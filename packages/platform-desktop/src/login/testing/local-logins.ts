/*
 * Points the whole process at a local network's login proxy and certificate authority, then opens
 * login pages in a separate browser process. The links that this browser brings back arrive at a
 * small HTTP server on the loopback, which records them and hands them to the app link router.
 * These settings hold for the process, not for one caller, until `close` puts them back.
 */
import { execFile } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, setGlobalProxyFromEnv } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { promisify } from 'node:util'
import { loginEnvironment, type ServiceNetwork } from '@quorl/dev-network'
import { createAppLinkRouter } from '../index.ts'

const BROWSER = join(import.meta.dirname, '../../../../../dev-network/src/logins/browser.ts')

/**
 * Until it is closed, this process reaches the providers of a local network. Their browser brings its
 * links here, as a desktop does by a second start of the program.
 */
export async function openLocalLogins(net: ServiceNetwork) {
  const folder = mkdtempSync(join(tmpdir(), 'quorl-logins-'))
  const authorityFile = join(folder, 'authority.pem')
  writeFileSync(authorityFile, net.authority)
  const environment = loginEnvironment(net.loginProxy, authorityFile)
  const authorities = getCACertificates('default')
  // The list is replaced as a whole, so the former authorities are passed along with the new one;
  // `close` sets that same former list again.
  setDefaultCACertificates([...authorities, net.authority])
  const leaveProxy = setGlobalProxyFromEnv(environment)

  const appLinks = createAppLinkRouter()
  const links: string[] = []
  const program = createServer(async (request, response) => {
    const link = await text(request)
    links.push(link)
    appLinks.deliver(link)
    response.end()
  }).listen(0, '127.0.0.1')
  // Port 0 lets the system pick a free port, known only once the server listens; the script below
  // has it written in.
  await new Promise((done) => program.once('listening', done))
  const { port } = program.address() as AddressInfo
  const main = join(folder, 'main.mjs')
  const send = `fetch('http://127.0.0.1:${port}', { method: 'POST', body: process.argv[2] })`
  writeFileSync(main, send)

  const visits: Promise<unknown>[] = []
  return {
    appLinks,
    /** Those that have come. */
    links,
    proxyFor: async () => `PROXY ${net.loginProxy}`,
    async openUrl(url: string): Promise<void> {
      const env = { ...process.env, ...environment }
      visits.push(promisify(execFile)(process.execPath, [BROWSER, url, main], { env }))
    },
    async close(): Promise<void> {
      // Comes first, as a visit may still need the proxy, the server and the script in the folder.
      await Promise.all(visits)
      leaveProxy()
      setDefaultCACertificates(authorities)
      program.close()
      program.closeAllConnections()
      rmSync(folder, { recursive: true })
    },
  }
}
