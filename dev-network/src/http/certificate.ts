import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { generate } from 'selfsigned'
import { LOGIN_HOSTS } from '../logins/providers.ts'

/**
 * Clients take no loopback address from the directory and the lookup. This name passes as any other
 * host, and every URL parser reads it as the number of 127.0.0.1, without asking DNS.
 */
export const ROUTABLE_LOOPBACK = '2130706433'

const YEAR_MS = 365 * 24 * 3600_000

const NAMES = [ROUTABLE_LOOPBACK, 'localhost', ...LOGIN_HOSTS]

export interface Certificate {
  readonly key: string
  readonly cert: string
  /** The authority that clients have to trust. */
  readonly authority: string
}

/** A certificate for this machine and the providers that it plays, by an authority that exists only for it. */
export async function createCertificate(now: number): Promise<Certificate> {
  const common = {
    keyType: 'ec',
    algorithm: 'sha256',
    notBeforeDate: new Date(now - YEAR_MS),
    notAfterDate: new Date(now + YEAR_MS),
  } as const
  const authority = await generate([{ name: 'commonName', value: 'Quorl development network' }], {
    ...common,
    extensions: [
      { name: 'basicConstraints', cA: true, critical: true },
      { name: 'keyUsage', keyCertSign: true, cRLSign: true, critical: true },
    ],
  })
  const { private: key, cert } = await generate([{ name: 'commonName', value: 'localhost' }], {
    ...common,
    ca: { key: authority.private, cert: authority.cert },
    extensions: [
      { name: 'basicConstraints', cA: false },
      { name: 'extKeyUsage', serverAuth: true },
      {
        name: 'subjectAltName',
        altNames: [
          { type: 7, ip: '127.0.0.1' },
          ...NAMES.map((value) => ({ type: 2, value }) as const),
        ],
      },
    ],
  })
  return { key, cert, authority: authority.cert }
}

/** The same at each start of a network that has a folder, so that a running program goes on. */
export async function openCertificate(dir: string | undefined, now: number): Promise<Certificate> {
  if (dir === undefined) return createCertificate(now)
  const file = join(dir, 'certificate.json')
  const kept = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
  const lasts = Math.abs(now - kept.made) < YEAR_MS / 2
  if (lasts && String(kept.names) === String(NAMES)) return kept.certificate
  const certificate = await createCertificate(now)
  const text = JSON.stringify({ made: now, names: NAMES, certificate })
  writeFileSync(file, text, { mode: 0o600 })
  return certificate
}
