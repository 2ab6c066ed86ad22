import { generateKeyPairSync, randomBytes, sign, verify } from 'node:crypto'
import { join } from 'node:path'
import { xchacha20poly1305 } from '@noble/ciphers/chacha.js'
import { utf8 } from '@quorl/app-core/lib'
import Database from 'better-sqlite3-multiple-ciphers'
import { selectCipher } from '../cipher.ts'

/** How many texts the floor receives at a time. */
export const FLOOR_BATCH = 100

/**
 * The least that anybody would have to do for texts that come in: check, open and store each. Where
 * its key comes `wrapped` with the text, that is opened, too.
 */
export function createReceiveFloor(directory: string, text: string, { wrapped = false } = {}) {
  const db = new Database(join(directory, 'floor.db'))
  selectCipher(db)
  db.exec(`PRAGMA key = "x'${'5a'.repeat(32)}'"`)
  db.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;
    CREATE TABLE message (id INTEGER PRIMARY KEY, text TEXT);
    CREATE VIRTUAL TABLE search USING fts5(text, content = message, tokenize = trigram)`)
  const insert = db.prepare('INSERT INTO message (text) VALUES (?)')
  const index = db.prepare('INSERT INTO search (rowid, text) VALUES (?, ?)')

  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  const [key, nonce] = [randomBytes(32), randomBytes(24)]
  const open = (sealed: Uint8Array) => xchacha20poly1305(key, nonce).decrypt(sealed)
  const sealedText = xchacha20poly1305(key, nonce).encrypt(utf8(text))
  const sealedKey = xchacha20poly1305(key, nonce).encrypt(key)
  const signature = sign(null, sealedText, privateKey)

  const receive = db.transaction(() => {
    for (let i = 0; i < FLOOR_BATCH; i++) {
      verify(null, sealedText, publicKey, signature)
      if (wrapped) open(sealedKey)
      const opened = new TextDecoder().decode(open(sealedText))
      index.run(insert.run(opened).lastInsertRowid, opened)
    }
  })
  return { receive, close: () => db.close() }
}
