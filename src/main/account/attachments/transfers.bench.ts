import { randomBytes, randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream, mkdtempSync } from 'node:fs'
import { appendFile, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { parseMedia } from '@quorl/app-core/domains/message'
import { openMedia, sealMedia } from '@quorl/crypto-app-sdk'
import { type BenchRow, compare } from '../../../../tools/bench/compare.ts'
import { createAttachmentMedia } from './attachment-media.ts'
import { createAccountTransferWork } from './index.ts'

const MIB = 1024 * 1024
const PIECE = 8 * MIB
const SMALL = 24 * MIB
const LARGE = 100 * MIB

/** Stores what it gets, and costs no more than the copy. */
async function openStore(directory: string) {
  const server = createServer(async (request, response) => {
    const file = join(directory, `object${request.url?.replaceAll('/', '-')}`)
    if (request.method === 'GET') return pipeline(createReadStream(file), response)
    await pipeline(request, createWriteStream(file))
    response.end()
  })
  await new Promise<void>((done) => {
    server.listen(0, '127.0.0.1', done)
  })
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return { server, urlOf: (key: string) => `${base}/${key}` }
}

async function fileOf(directory: string, size: number): Promise<string> {
  const path = join(directory, `file-${size}`)
  for (let left = size; left > 0; left -= MIB) await appendFile(path, randomBytes(MIB))
  return path
}

/** Files of the largest size must cost no more than their bytes do, and no memory of that size. */
export default async function bench(): Promise<BenchRow[]> {
  console.log = () => {}
  const parent = mkdtempSync(join(tmpdir(), 'quorl-transfers-'))
  const { server, urlOf } = await openStore(parent)
  const [alice, bob] = ['a', 'b'].map((digit) =>
    createAttachmentMedia({
      parent,
      account: `did:vq:${digit.repeat(32)}`,
      work: createAccountTransferWork(),
      fetch,
      presignMedia: async (key) => urlOf(key),
    }),
  )

  async function transfer(path: string, size: number): Promise<void> {
    const uri = await alice.stage({ id: randomUUID(), bytes: size, sendAs: 'file' }, { path })
    const frame = parseMedia(await alice.mediaUpload.prepareFileFrame(uri, {}))
    if (!frame) throw new Error('nothing was sent')
    const received = await bob.obtain(frame, 'file')
    await alice.discard([uri])
    await rm(received)
  }

  const plain = randomBytes(PIECE)
  async function copy(): Promise<void> {
    for (let left = LARGE; left > 0; left -= PIECE) {
      const { ciphertext, ref } = sealMedia(plain.subarray(0, left))
      const url = urlOf('copy')
      await fetch(url, { method: 'PUT', body: new Uint8Array(ciphertext) })
      openMedia(new Uint8Array(await (await fetch(url)).arrayBuffer()), ref)
    }
  }

  const peak = () => process.resourceUsage().maxRSS / 1024
  const [small, large] = [await fileOf(parent, SMALL), await fileOf(parent, LARGE)]
  await transfer(small, SMALL)
  const floor = peak()
  await transfer(large, LARGE)
  const rows: BenchRow[] = [
    {
      measured:
        'the most memory while a file of 100 MiB is sent and received, beside one of 24 MiB',
      noticed: 'pictures and files',
      unit: 'MiB',
      target: 1.5,
      figure: peak(),
      floor,
    },
    await compare({
      measured:
        'a file of 100 MiB, sent and received, beside sealing, copying and opening its bytes',
      noticed: 'pictures and files',
      target: 2,
      rounds: 3,
      run: () => transfer(large, LARGE),
      floor: copy,
    }),
  ]
  server.close()
  await rm(parent, { recursive: true })
  return rows
}
