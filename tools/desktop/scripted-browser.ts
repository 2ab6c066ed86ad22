import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { loginEnvironment } from '@quorl/dev-network'
import type { Launcher } from './launch.ts'

const BROWSER = join(import.meta.dirname, '../../dev-network/src/logins/browser.ts')

const quoted = (text: string): string => `'${text.replaceAll("'", "'\\''")}'`

interface Logins {
  /** Of the local network, as host and port. */
  readonly proxy: string
  /** What its providers' certificates are checked against. */
  readonly authorityFile: string
  /** Where the browser's command may lie. */
  readonly bin: string
}

/**
 * The environment in which a built folder's program finds Google, Apple and the wallets' relay on
 * the local network. Their pages open in a scripted browser, and everything else in the person's
 * own, which knows nothing of all this.
 */
export function loginsFor(launcher: Launcher, folder: string, logins: Logins): NodeJS.ProcessEnv {
  const { readable, env } = launcher
  const { PATH = '' } = env
  const environment = loginEnvironment(logins.proxy, readable(logins.authorityFile))
  const own = ['PATH', ...Object.keys(environment)].map((name) => {
    const value = env[name]
    return value === undefined ? `unset ${name}` : `export ${name}=${quoted(value)}`
  })
  const main = join(readable(folder), 'main.mjs')
  const browser = [readable(process.execPath), readable(BROWSER)].map(quoted).join(' ')
  const script = `#!/bin/sh
case "$1" in
  https://accounts.google.com/*|https://appleid.apple.com/*) exec ${browser} "$1" ${quoted(main)};;
esac
${own.join('\n')}
exec xdg-open "$@"
`
  mkdirSync(logins.bin, { recursive: true })
  writeFileSync(join(logins.bin, 'xdg-open'), script, { mode: 0o755 })
  return { ...environment, PATH: `${readable(logins.bin)}:${PATH}` }
}
