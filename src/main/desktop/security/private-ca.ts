import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'

/**
 * The authority of the deployment's own hosts, in PEM form, where the public ones don't know them:
 * a release is built with it.
 */
export function readPrivateCa(program: string): string | undefined {
  const file = join(program, 'authority.pem')
  return existsSync(file) ? readFileSync(file, 'utf8') : undefined
}

/** Has to come before the first connection. */
export function installPrivateCa(pem: string): void {
  setDefaultCACertificates([...getCACertificates('default'), pem])
}
