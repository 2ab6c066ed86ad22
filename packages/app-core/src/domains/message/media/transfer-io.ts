import { ServiceError } from '../../../gateways/index.ts'
import { assertTransferActive, transferCancelled } from './cancellation.ts'
import type { OnProgress } from './progress.ts'
import {
  type StorageContext,
  TRANSFER_STORAGE_RESERVE_BYTES,
  TransferStorageError,
} from './storage-errors.ts'

/** A file on its way. Both facts hold for the moment in which they are read. */
export interface TransferFile {
  readonly uri: string
  readonly exists: boolean
  readonly size: number
}

/** Where one download keeps its files. */
export interface TransferWorkspace {
  /** Names a new file. */
  file(extension: string): TransferFile
  bytesOnDisk(): number
  dispose(): Promise<void>
}

export interface TransferInput {
  readonly size: number
  /** The next bytes: fewer than these at the end only. */
  readBytes(length: number): Uint8Array
  close(): void
}

export interface TransferOutput {
  readonly file: TransferFile
  append(bytes: Uint8Array): void
  close(): void
}

export interface RequestWatch {
  /** Told of all bytes so far. */
  onBytes(bytes: number): void
  /** Ends the request, which fails then. */
  readonly signal: AbortSignal
}

/** What the host does for transfers. */
export interface NativeTransfer {
  /** Of the disk that the files are on. Undefined where it cannot tell. */
  availableTransferBytes(): Promise<number | undefined>
  openTransferInput(uri: string): TransferInput
  /** Writes a new private file, or leaves none behind. */
  stageTransferBytes(bytes: Uint8Array): TransferFile
  createTransferOutput(file: TransferFile): TransferOutput
  removeTransferTemp(file: TransferFile): void
  readTransferBytes(file: TransferFile): Uint8Array
  /** These two give the status of the answer. */
  upload(url: string, file: TransferFile, watch: RequestWatch): Promise<number>
  /** Writes nothing where the answer is a refusal, and fails as soon as there is too much. */
  download(url: string, file: TransferFile, maxBytes: number, watch: RequestWatch): Promise<number>
}

/** A download may take any time as long as bytes arrive. */
export const VIDEO_DOWNLOAD_IDLE_TIMEOUT_MS = 30_000

const isSuccess = (status: number): boolean => status >= 200 && status < 300

/** Calls back unless nothing arrives for too long: then its signal fires. */
function createIdleWatch(expectedBytes: number) {
  const controller = new AbortController()
  let received = 0
  let timer = setTimeout(stop, VIDEO_DOWNLOAD_IDLE_TIMEOUT_MS)

  function stop(): void {
    const limit = VIDEO_DOWNLOAD_IDLE_TIMEOUT_MS
    const detail = `video 下载连续 ${limit}ms 无新增字节，已接收 ${received}/${expectedBytes}`
    controller.abort(new ServiceError('ERR_TIMEOUT', detail))
  }

  return {
    signal: controller.signal,
    end: () => clearTimeout(timer),
    /** Answers whether this is more than before. */
    advance(bytes: number): boolean {
      if (bytes <= received) return false
      received = bytes
      clearTimeout(timer)
      timer = setTimeout(stop, VIDEO_DOWNLOAD_IDLE_TIMEOUT_MS)
      return true
    },
  }
}

export type TransferIo = ReturnType<typeof createTransferIo>

/** Moves single files, and knows whether they are whole. */
export function createTransferIo(native: NativeTransfer) {
  const { removeTransferTemp } = native

  function assertTransferFile(
    file: TransferFile,
    expectedBytes: number,
    stage: string,
    message: string,
  ): void {
    if (!file.exists) {
      const requiredBytes = expectedBytes + TRANSFER_STORAGE_RESERVE_BYTES
      throw new TransferStorageError('ERR_VIDEO_TEMP_MISSING', { stage, requiredBytes })
    }
    if (file.size !== expectedBytes) throw new ServiceError('ERR_VIDEO_SIZE', message)
  }

  return {
    ...native,
    assertTransferFile,

    async assertTransferSpace(requiredBytes: number, stage: string): Promise<StorageContext> {
      const availableBytes = await native.availableTransferBytes()
      const context = { stage, requiredBytes, availableBytes }
      if (availableBytes === undefined || availableBytes >= requiredBytes) return context
      throw new TransferStorageError('ERR_MEDIA_STORAGE_FULL', context)
    },

    async uploadTransferFile(
      url: string,
      file: TransferFile,
      onProgress: OnProgress,
      signal: AbortSignal,
    ): Promise<void> {
      const { size } = file
      const status = await native.upload(url, file, {
        signal,
        onBytes: (bytes) => onProgress(Math.min(1, bytes / size)),
      })
      assertTransferActive(signal)
      if (isSuccess(status)) return
      const answer = status || '(no response)'
      throw new ServiceError('ERR_UPLOAD', `Media upload HTTP ${answer}`, status)
    },

    /** Gives a file of exactly this length, or leaves none behind. */
    async downloadTransferFile(
      url: string,
      expectedBytes: number,
      onProgress: OnProgress,
      workspace: TransferWorkspace,
      signal: AbortSignal,
    ): Promise<TransferFile> {
      const file = workspace.file('bin')
      const idle = createIdleWatch(expectedBytes)
      try {
        const status = await native.download(url, file, expectedBytes, {
          signal: AbortSignal.any([signal, idle.signal]),
          onBytes(bytes) {
            if (idle.advance(bytes)) onProgress(Math.min(1, bytes / expectedBytes))
          },
        })
        assertTransferActive(signal)
        if (!isSuccess(status)) {
          const answer = status || '(无响应)'
          throw new ServiceError('ERR_DOWNLOAD', `video 下载失败 HTTP ${answer}`, status)
        }
        const wrongSize = 'video ciphertext size does not match manifest'
        assertTransferFile(file, expectedBytes, 'validate_cipher_chunk', wrongSize)
        return file
      } catch (error) {
        removeTransferTemp(file)
        if (signal.aborted) throw transferCancelled()
        throw idle.signal.aborted ? idle.signal.reason : error
      } finally {
        idle.end()
      }
    },

    readTransferBytes(file: TransferFile, length: number): Uint8Array {
      const incomplete = 'video file read is incomplete'
      assertTransferFile(file, length, 'read_cipher_chunk', incomplete)
      return native.readTransferBytes(file)
    },
  }
}
