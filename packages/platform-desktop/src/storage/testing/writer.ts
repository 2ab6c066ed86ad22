// Writes until it is killed, and prints each number once its write has been confirmed.
import { writeSync } from 'node:fs'
import { createDesktopSecureStorage } from '../index.ts'
import { testEncryption } from './encryption.ts'

const [directory = '', first = ''] = process.argv.slice(2)
const store = createDesktopSecureStorage({
  directory,
  backend: testEncryption(),
  platform: 'linux',
})

for (let round = Number(first); ; round++) {
  // Of changing length, so that a file of two halves would not parse.
  const filler = store.set('filler', 'x'.repeat((round % 7) * 20_000))
  await Promise.all([filler, store.set('round', String(round))])
  writeSync(1, `${round}\n`)
}
