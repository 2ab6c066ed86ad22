import { randomUUID } from 'node:crypto'
import {
  closeSync,
  createReadStream,
  existsSync,
  fstatSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { mkdir, mkdtemp, rm, statfs } from 'node:fs/promises'
import { join } from 'node:path'
import type {
  NativeTransfer,
  TransferFile,
  TransferWorkspace,
} from '@quorl/app-core/domains/message/media'
import { download, put, UPLOAD_PART } from './requests.ts'

const PRIVATE = { flag: 'wx', mode: 0o600 } as const

const transferFile = (path: string): TransferFile => ({
  uri: path,
  get exists() {
    return statSync(path, { throwIfNoEntry: false })?.isFile() ?? false
  },
  get size() {
    return statSync(path).size
  },
})

const LEFT_OVER = /^(receive|chunk|part)-/

/** What a program that was killed has left. Nothing is under way yet. */
export function removeLeftovers(directory: string): void {
  if (!existsSync(directory)) return
  const names = readdirSync(directory).filter((name) => LEFT_OVER.test(name))
  for (const name of names) rmSync(join(directory, name), { recursive: true, force: true })
}

/** Where one download keeps its files. None of them outlives it. */
export async function createDownloadWorkspace(directory: string): Promise<TransferWorkspace> {
  await mkdir(directory, { recursive: true, mode: 0o700 })
  const job = await mkdtemp(join(directory, 'receive-'))
  const files: TransferFile[] = []
  return {
    file(extension) {
      const file = transferFile(join(job, `${files.length}.${extension}`))
      files.push(file)
      return file
    },
    bytesOnDisk: () => files.reduce((sum, file) => sum + (file.exists ? file.size : 0), 0),
    dispose: () => rm(job, { recursive: true, force: true }),
  }
}

export interface NativeTransferPorts {
  readonly directory: string
  readonly fetch: typeof globalThis.fetch
  /** Fails for what is no file of the account. */
  sourcePath(uri: string): string
}

/** The files and requests of one account's transfers. */
export function createAttachmentTransfer(ports: NativeTransferPorts): NativeTransfer {
  const { directory, fetch, sourcePath } = ports

  return {
    async availableTransferBytes() {
      const { bavail, bsize } = await statfs(directory)
      return bavail * bsize
    },

    openTransferInput(uri) {
      const file = openSync(sourcePath(uri), 'r')
      return {
        get size() {
          return fstatSync(file).size
        },
        readBytes(length) {
          const bytes = Buffer.allocUnsafe(length)
          let read = 0
          while (read < length) {
            const more = readSync(file, bytes, read, length - read, null)
            if (more === 0) break
            read += more
          }
          return bytes.subarray(0, read)
        },
        close: () => closeSync(file),
      }
    },

    stageTransferBytes(bytes) {
      const path = join(directory, `chunk-${randomUUID()}`)
      try {
        writeFileSync(path, bytes, PRIVATE)
      } catch (error) {
        rmSync(path, { force: true })
        throw error
      }
      return transferFile(path)
    },

    createTransferOutput(file) {
      let output: number | undefined = openSync(file.uri, PRIVATE.flag, PRIVATE.mode)
      return {
        file,
        append(bytes) {
          for (let at = 0; output !== undefined && at < bytes.length; ) {
            at += writeSync(output, bytes, at)
          }
        },
        close() {
          if (output !== undefined) closeSync(output)
          output = undefined
        },
      }
    },

    removeTransferTemp: ({ uri }) => rmSync(uri, { force: true }),
    readTransferBytes: ({ uri }) => readFileSync(uri),
    upload: (url, { uri, size }, watch) =>
      put(url, createReadStream(uri, { highWaterMark: UPLOAD_PART }), size, watch),
    download: (url, { uri }, maxBytes, watch) => download(fetch, url, uri, maxBytes, watch),
  }
}
