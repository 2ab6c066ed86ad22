/*
 * Times sealing and opening a media piece against the same cipher and hash work done directly with
 * node:crypto.
 */
import { createCipheriv, createDecipheriv, hash, randomBytes } from 'node:crypto'
import { type BenchRow, compare, withRate } from '../../../tools/bench/compare.ts'
import { openMedia, sealMedia } from './index.ts'

const piece = randomBytes(8 * 1024 * 1024)
const key = randomBytes(32)
/**
 * Node's chacha20-poly1305 takes a 12-byte nonce, whereas sealMedia draws 24 bytes.
 */
const nonce = randomBytes(12)
const options = { authTagLength: 16 }

function primitives(): void {
  const cipher = createCipheriv('chacha20-poly1305', key, nonce, options)
  const ciphertext = cipher.update(piece)
  cipher.final()
  // Hashed twice because sealMedia hashes the ciphertext for the reference and openMedia hashes it
  // again to compare.
  hash('sha256', ciphertext)
  hash('sha256', ciphertext)
  const decipher = createDecipheriv('chacha20-poly1305', key, nonce, options)
  // The tag exists once the cipher is finished, and the decipher needs it before its own final().
  decipher.setAuthTag(cipher.getAuthTag())
  decipher.update(ciphertext)
  decipher.final()
}

export default async (): Promise<BenchRow[]> => [
  await compare({
    measured: 'seal and open an 8 MiB piece',
    noticed: 'pictures and files',
    run() {
      const { ciphertext, ref } = sealMedia(piece)
      openMedia(ciphertext, ref)
    },
    floor: primitives,
    target: 1.5,
  }).then(withRate),
]
