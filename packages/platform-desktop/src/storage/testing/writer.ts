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
  await store.set('round', `${round}`.padEnd(10 + (round % 7) * 20_000))
  writeSync(1, `${round}\n`)
}
