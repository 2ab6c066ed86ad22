// The browser of somebody who signs in with Google or Apple: follows the provider's pages until one
// of them leads back to the program, and opens that link as a desktop does, by another start. It
// uses Node alone, so that it runs wherever it is copied to.
import { spawn } from 'node:child_process'
import { setGlobalProxyFromEnv } from 'node:http'

const FORM = /<form method="post" action="([^"]*)">/
const FIELD = /<input type="hidden" name="([^"]*)" value="([^"]*)">/g

const unescaped = (text: string): string =>
  text.replace(/&#(\d+);/g, (_, code: string) => String.fromCharCode(Number(code)))

/** Where the page leads to, if the person lets it. */
async function visit(page: string, init: RequestInit = {}): Promise<string | null> {
  const response = await fetch(page, { ...init, redirect: 'manual' })
  const html = await response.text()
  const [, action] = FORM.exec(html) ?? []
  if (action === undefined) return response.headers.get('location')
  const fields = [...html.matchAll(FIELD)].map(([, name, value]) => [name, unescaped(value)])
  return visit(action, { method: 'POST', body: new URLSearchParams(fields) })
}

const [page = '', main = ''] = process.argv.slice(2)
setGlobalProxyFromEnv()
const link = await visit(page)
if (link) spawn(process.execPath, [main, link], { detached: true, stdio: 'ignore' }).unref()
