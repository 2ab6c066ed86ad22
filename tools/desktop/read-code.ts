import { execFileSync } from 'node:child_process'

/**
 * What a camera reads in a PNG. QR codes only: now and then the reader takes a stretch of one for a bar
 * code as well.
 */
export const readCode = (input: Buffer): string =>
  execFileSync('zbarimg', ['--quiet', '--raw', '-Sdisable', '-Sqrcode.enable', 'png:-'], {
    input,
    stdio: ['pipe', 'pipe', 'ignore'],
    encoding: 'utf8',
  }).trim()
