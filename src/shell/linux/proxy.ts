import { BlockList, isIP } from 'node:net'
import { run } from './run.ts'

/** Proxies by their URLs, and the hosts that are reached without. */
export interface ProxySettings {
  readonly http?: string
  readonly https?: string
  readonly socks?: string
  readonly exempt: readonly string[]
}

const KINDS: Readonly<Record<string, string>> = {
  'https:': 'HTTPS',
  'socks:': 'SOCKS5',
  'socks4:': 'SOCKS4',
  'socks4a:': 'SOCKS4',
  'socks5:': 'SOCKS5',
  'socks5h:': 'SOCKS5',
}

/** "lan", ".lan" and "*.lan" mean a host and all below it, "10.0.0.0/8" a network, "*" everything. */
function isExempt(host: string, exempt: readonly string[]): boolean {
  return exempt.some((entry) => {
    const [address, prefix] = entry.split('/')
    if (prefix !== undefined && isIP(address) !== 0 && isIP(address) === isIP(host)) {
      const family = isIP(host) === 6 ? 'ipv6' : 'ipv4'
      const network = new BlockList()
      network.addSubnet(address, Number(prefix), family)
      return network.check(host, family)
    }
    const name = entry.replace(/^\*?\./, '')
    return name === '*' || (name !== '' && (host === name || host.endsWith(`.${name}`)))
  })
}

export function routesOf(settings: ProxySettings, origin: string): string {
  const { protocol, hostname } = new URL(origin)
  const secure = protocol === 'https:' || protocol === 'wss:'
  const host = hostname.replace(/^\[|\]$/g, '')
  const proxies = [secure ? settings.https : settings.http, settings.socks]
  const routes = proxies.flatMap((proxy) => {
    if (!proxy || isExempt(host, settings.exempt)) return []
    const { protocol: kind, hostname: name, port } = new URL(proxy)
    // A parsed URL leaves out the port that belongs to its kind.
    return [`${KINDS[kind] ?? 'PROXY'} ${name}:${port || (kind === 'https:' ? 443 : 80)}`]
  })
  return routes.join('; ') || 'DIRECT'
}

function fromEnvironment(): ProxySettings | undefined {
  const read = (name: string) => process.env[name] || process.env[name.toUpperCase()]
  const urlOf = (name: string) => read(name)?.replace(/^(?!.*:\/\/)/, 'http://')
  const all = urlOf('all_proxy')
  const [http = all, https = all] = [urlOf('http_proxy'), urlOf('https_proxy')]
  if (!http && !https) return undefined
  return { http, https, exempt: (read('no_proxy') ?? '').split(',').map((entry) => entry.trim()) }
}

/** A setting a line, such as "org.gnome.system.proxy.http port 8080", with texts in quotes. */
export function parseSettings(listing: string): ProxySettings {
  const lines = listing.matchAll(/^org\.gnome\.system\.proxy\.?(\S*) (\S+) (.*)$/gm)
  const settings = new Map([...lines].map(([, part, key, value]) => [`${part} ${key}`, value]))
  const text = (key: string) => settings.get(key)?.replace(/^'|'$/g, '') ?? ''
  if (text(' mode') !== 'manual') return { exempt: [] }
  const urlOf = (kind: string, part: string) =>
    text(`${part} host`) ? `${kind}://${text(`${part} host`)}:${text(`${part} port`)}` : undefined
  return {
    http: urlOf('http', 'http'),
    https: urlOf('http', 'https'),
    socks: urlOf('socks', 'socks'),
    exempt: [...text(' ignore-hosts').matchAll(/'([^']*)'/g)].map(([, entry]) => entry),
  }
}

/** The session's own setting comes first, as for other programs; then the desktop's. */
async function readSettings(): Promise<ProxySettings> {
  const set = fromEnvironment()
  if (set) return set
  try {
    const { output } = await run('gsettings', ['list-recursively', 'org.gnome.system.proxy'])
    return parseSettings(output.toString())
  } catch {
    return { exempt: [] }
  }
}

export const proxyFor = async (origin: string): Promise<string> =>
  routesOf(await readSettings(), origin)

/** From then on the process's own `fetch` goes the way of the desktop's other programs. */
export async function followSystemProxy(): Promise<void> {
  const { http, https, socks, exempt } = await readSettings()
  const [forHttp, forHttps] = [http ?? socks, https ?? socks]
  if (!forHttp && !forHttps) return
  // Importing it loads all of Node's HTTP client, which the login page can do without.
  const { setGlobalProxyFromEnv } = await import('node:http')
  try {
    setGlobalProxyFromEnv({
      // Node has the proxy look up names anyway, and does not know the word for it.
      http_proxy: forHttp?.replace(/^socks5h:/, 'socks5:'),
      https_proxy: forHttps?.replace(/^socks5h:/, 'socks5:'),
      no_proxy: ['localhost', '127.0.0.1', '::1', ...exempt].join(','),
    })
  } catch {
    // The address may hold a password. Without its proxy the program still starts and shows its chats.
    console.warn('[desktop-proxy] unusable')
  }
}
