import { getCACertificates, setDefaultCACertificates } from 'node:tls'

/**
 * The authority of the deployment's own hosts, in PEM form, where the public ones don't know them;
 * whoever builds the program puts it here.
 */
export const PRIVATE_CA: string | undefined = undefined

/** Has to come before the first connection. */
export function installPrivateCa(pem: string): void {
  setDefaultCACertificates([...getCACertificates('default'), pem])
}
