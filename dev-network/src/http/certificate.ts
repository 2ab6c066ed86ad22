import { generate } from 'selfsigned'

/**
 * Clients take no loopback address from the directory and the lookup. This name passes as any other
 * host, and every URL parser reads it as the number of 127.0.0.1, without asking DNS.
 */
export const ROUTABLE_LOOPBACK = '2130706433'

const YEAR_MS = 365 * 24 * 3600_000

export interface Certificate {
  readonly key: string
  readonly cert: string
  /** The authority that clients have to trust. */
  readonly authority: string
}

/** A certificate for this machine, by an authority that exists only for it. */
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
          { type: 2, value: ROUTABLE_LOOPBACK },
          { type: 2, value: 'localhost' },
        ],
      },
    ],
  })
  return { key, cert, authority: authority.cert }
}
