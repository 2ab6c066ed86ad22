/*
 * Uploads a local file as a row of sealed pieces and returns the manifest that lists their
 * references in order. The loop sends one piece while it seals the next, and adds a reference to
 * the manifest after its upload has succeeded. The size is taken once and compared with the open
 * input before and after the work, since the manifest promises that length. Sealed files are kept
 * in a shared set until they are sent, so that cleanup finds the ones a failure leaves over.
 */
import { mediaKey, ServiceError } from '../../../gateways/index.ts'
import { startMediaTransferPerf } from '../../../lib/index.ts'
import {
  type ChunkManifest,
  MEDIA_CHUNK_BYTES,
  type MediaFrameRef,
  SEAL_BYTES,
} from '../frames/index.ts'
import { assertTransferActive, createStop } from './cancellation.ts'
import {
  startTransferNetwork,
  type TransferNetworkStage,
  yieldTransferNetwork,
} from './network-stage.ts'
import { createReport, type OnProgress } from './progress.ts'
import type { UploadOptions } from './sender-ports.ts'
import type { MediaSizeInspector } from './size-checks.ts'
import { TRANSFER_STORAGE_RESERVE_BYTES } from './storage-errors.ts'
import { type SealedPiece, sealTransferChunk } from './transfer-chunks.ts'
import type { TransferFile, TransferInput, TransferIo } from './transfer-io.ts'

export interface UploadPorts extends Pick<MediaSizeInspector, 'checkLocalMediaSize'> {
  readonly io: TransferIo
  /** The address at which this one object may be stored. It is never logged. */
  presignMedia(key: string, method: 'put'): Promise<string>
}

const wrongSize = (message: string) => new ServiceError('ERR_MEDIA_SIZE', message)

/** Seals a file piece by piece: while one is on its way, the next one is made ready. */
export async function uploadMediaChunks(
  { io, presignMedia, checkLocalMediaSize }: UploadPorts,
  uri: string,
  options: UploadOptions,
): Promise<ChunkManifest> {
  const { kind, maxBytes, onProgress } = options
  const stop = createStop(options.signal)
  const { signal } = stop
  const report = createReport(onProgress, signal)
  const trace = startMediaTransferPerf(kind, 'send')
  const staged = new Set<TransferFile>()
  let stage = 'inspect_size'
  let input: TransferInput | undefined
  let uploading: TransferNetworkStage<void> | undefined

  async function prepare(source: TransferInput, left: number, index: number): Promise<SealedPiece> {
    stage = 'seal_stage_chunk'
    const size = Math.min(MEDIA_CHUNK_BYTES, left)
    const two = 2 * (size + SEAL_BYTES)
    // Asks for room for two sealed copies of the piece, and the reserve on top.
    await io.assertTransferSpace(two + TRANSFER_STORAGE_RESERVE_BYTES, stage)
    assertTransferActive(signal)
    const piece = sealTransferChunk(io, source, size, trace, index)
    staged.add(piece.file)
    return piece
  }

  const upload = ({ file, ref }: SealedPiece, onRatio: OnProgress) =>
    startTransferNetwork(
      'upload_chunk',
      async (notifyStarted) => {
        const url = await presignMedia(mediaKey(ref.sha256), 'put')
        assertTransferActive(signal)
        const stored = io.uploadTransferFile(url, file, onRatio, signal)
        notifyStarted()
        await stored
      },
      signal,
    )

  try {
    assertTransferActive(signal)
    const check = await checkLocalMediaSize(uri, maxBytes)
    // An empty video is refused, but an empty file may go on.
    if (!check.ok || (kind === 'video' && check.size === 0)) {
      throw wrongSize('Media size unavailable or over limit')
    }
    const { size } = check
    stage = 'open_local'
    input = io.openTransferInput(uri)
    if (input.size !== size) throw wrongSize('Media source size changed')

    const refs: MediaFrameRef[] = []
    let sent = 0
    // Prepared before any test of the length, so an empty file still gives one piece of size 0.
    // Then 0 < 0 is false and the loop ends after it.
    let next: SealedPiece | undefined = await prepare(input, size, 1)
    while (next) {
      const piece: SealedPiece = next
      // Kept for this pass, because sent moves on below while progress is still coming in. With 12
      // bytes in pieces of 8 and 4, half of the second piece gives (8 + 2) / 12. An empty file
      // would divide by zero, so there the bare ratio is used.
      const before = sent
      const ratioAt = (ratio: number) => (size ? (before + piece.ref.size * ratio) / size : ratio)
      uploading = upload(piece, (ratio) => report(ratioAt(ratio)))
      next = undefined
      sent += piece.ref.size
      if (sent < size) {
        await yieldTransferNetwork(uploading)
        // Pieces are numbered from 1 and the current one is not yet in refs: on the first pass
        // refs is empty and this is piece 2.
        next = await prepare(input, size - sent, refs.length + 2)
      }
      // Set again because prepare has changed it, and a failure from here on belongs to the
      // upload.
      stage = 'upload_chunk'
      await uploading.value
      assertTransferActive(signal)
      io.removeTransferTemp(piece.file)
      staged.delete(piece.file)
      refs.push(piece.ref)
      report(ratioAt(1))
    }
    if (input.size !== size) throw wrongSize('Media source changed during upload')
    return { version: 2, size, chunkSize: MEDIA_CHUNK_BYTES, refs }
  } catch (error) {
    stop.now()
    trace.fail(stage, error)
    throw error
  } finally {
    // The request may still be reading its sealed file, so it must settle before the files are
    // removed.
    await uploading?.value.catch(() => {})
    for (const file of staged) io.removeTransferTemp(file)
    input?.close()
  }
}
