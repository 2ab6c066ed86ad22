import { X509Certificate } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseServices } from '../../src/main/desktop/services/index.ts'

export interface Deployment {
  /** A services file, as a profile may have one. */
  readonly services?: string
  /** In PEM form, the authority of those hosts that the public ones don't know. */
  readonly authority?: string
}

/** Makes a built program the one that is installed. A file that would not do stops it here. */
export function prepareRelease(folder: string, { services, authority }: Deployment): void {
  const infoFile = join(folder, 'build-info.json')
  const info = JSON.parse(readFileSync(infoFile, 'utf8'))
  if (services) {
    const text = readFileSync(services, 'utf8')
    parseServices(text, services)
    writeFileSync(join(folder, 'services.json'), text)
  }
  if (authority) {
    const certificate = new X509Certificate(readFileSync(authority))
    writeFileSync(join(folder, 'authority.pem'), certificate.toString())
  }
  writeFileSync(infoFile, JSON.stringify({ ...info, logProfile: 'prod', installed: true }))
}
