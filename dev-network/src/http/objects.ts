/*
 * Keeps objects as files named after the SHA-256 of their content and lets them be put and got
 * through temporary paths. `presign` records a permit under a random token, and `answer` looks
 * that token up before it touches a file. Permits live in memory, the objects in `dir`.
 */
import { createHash, randomBytes } from 'node:crypto'
import {
  createWriteStream,
  existsSync,
  mkdirSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { badRequest, Refusal } from '../lib/refusal.ts'
import type { Answer } from './answers.ts'
import type { BodyChange } from './bodies.ts'

export const OBJECTS_PATH = '/objects/'

const LIFE_MS = 10 * 60_000
const MOST_BYTES = 100 * 1024 * 1024 + 16

export const OBJECT_KEY = /^(?:media|avatar)\/([0-9a-f]{64})$/

type Method = 'put' | 'get'

interface Permit {
  readonly key: string
  readonly method: Method
  readonly until: number
}

export type ObjectStore = ReturnType<typeof createObjectStore>

/** Sealed media and pictures, each under the hash of its bytes. */
export function createObjectStore(dir: string, now: () => number) {
  const permits = new Map<string, Permit>()

  /** Two kinds of object with the same bytes are two objects. */
  const fileOf = (key: string): string => join(dir, key.replace('/', '-'))

  async function receive(
    key: string,
    request: IncomingMessage,
    change: BodyChange | undefined,
  ): Promise<void> {
    const length = Number(request.headers['content-length'])
    // The test is negated so that a missing header is refused too: it becomes NaN, and no
    // comparison with NaN is true.
    if (!(length <= MOST_BYTES)) throw new Refusal(413, 'ERR_TOO_LARGE', 'too long, or no length')
    mkdirSync(dir, { recursive: true })
    // The random suffix keeps two uploads of one key apart, and a reader finds nothing under the
    // final name until the rename.
    const part = `${fileOf(key)}.${randomBytes(8).toString('hex')}`
    const hash = createHash('sha256')
    const hashing = new Transform({
      transform(chunk: Buffer, _, done) {
        hash.update(chunk)
        done(null, chunk)
      },
    })
    try {
      // The change comes before the hashing, so an upload with one altered byte fails the
      // comparison with its key.
      const body = change ? Readable.from(change(request)) : request
      await pipeline(body, hashing, createWriteStream(part))
      if (!key.endsWith(hash.digest('hex'))) {
        throw badRequest('the bytes are not those of the key')
      }
      renameSync(part, fileOf(key))
    } finally {
      // After a successful rename nothing is left to remove, which `force` tolerates; after a
      // failure this clears the partial file.
      rmSync(part, { force: true })
    }
  }

  function permitted(token: string, method: string | undefined): string {
    const permit = permits.get(token)
    // An unknown token with no method would compare undefined with undefined, hence the separate
    // test for `permit`. A permit still holds at exactly `until`.
    if (permit?.method !== method?.toLowerCase() || !permit || permit.until < now()) {
      throw new Refusal(403, 'ERR_FORBIDDEN', 'the address holds no longer, or for another method')
    }
    return permit.key
  }

  return {
    /** Of a picture that needs no device to send it. */
    storePicture(bytes: Uint8Array): string {
      const key = `avatar/${createHash('sha256').update(bytes).digest('hex')}`
      mkdirSync(dir, { recursive: true })
      writeFileSync(fileOf(key), bytes)
      return key
    },

    /** The path under which the object can be put or got for a while. */
    presign(key: string, method: Method): string {
      // Expired permits are swept here. Use does not consume a permit, so one path serves repeated
      // requests for its ten minutes.
      for (const [token, { until }] of permits) if (until < now()) permits.delete(token)
      const token = randomBytes(16).toString('hex')
      permits.set(token, { key, method, until: now() + LIFE_MS })
      return OBJECTS_PATH + token
    },

    async answer(path: string, request: IncomingMessage, change?: BodyChange): Promise<Answer> {
      const key = permitted(path.slice(OBJECTS_PATH.length), request.method)
      if (request.method === 'PUT') {
        await receive(key, request, change)
        return { status: 200, body: '' }
      }
      if (!existsSync(fileOf(key))) throw new Refusal(404, 'ERR_NOT_FOUND')
      return { status: 200, file: fileOf(key), change }
    },
  }
}
