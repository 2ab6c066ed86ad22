/*
 * Downloads a file that was sent as sealed pieces, joins them in order into one output inside a
 * temporary workspace, and hands the result to the caller's publish. The loop opens and appends
 * one piece while the next is being fetched, so no more than two are in hand. The loop and the
 * error handling share stage, index and workspace: from these a failure is told where it happened
 * and how much room was still needed. Cleanup waits for the fetch in flight before it disposes of
 * the workspace.
 */
import { mediaKey } from '../../../gateways/index.ts'
import { describeFailure, startMediaTransferPerf } from '../../../lib/index.ts'
import { type MediaFrameRef, SEAL_BYTES } from '../frames/index.ts'
import { assertTransferActive, createStop } from './cancellation.ts'
import {
  startTransferNetwork,
  type TransferNetworkStage,
  yieldTransferNetwork,
} from './network-stage.ts'
import { createReport, type OnProgress } from './progress.ts'
import {
  classifyTransferStorageError,
  downloadRequiredBytes,
  TransferStorageError,
} from './storage-errors.ts'
import { appendTransferChunk } from './transfer-chunks.ts'
import type { TransferFile, TransferIo, TransferOutput, TransferWorkspace } from './transfer-io.ts'

export interface DownloadPorts {
  readonly io: TransferIo
  /** The address at which this one object may be fetched. It is never logged. */
  presignMedia(key: string, method: 'get'): Promise<string>
  createTransferWorkspace(owner: string): Promise<TransferWorkspace>
}

export interface DownloadOptions<T> {
  readonly kind: 'file' | 'video'
  readonly refs: readonly MediaFrameRef[]
  readonly size: number
  readonly signal?: AbortSignal
  readonly onProgress?: OnProgress
  /** Moves the whole file to its place. Without that it is removed. */
  publish(file: TransferFile): Promise<T>
}

/** Fetches a file piece by piece: while one is opened, the next one is on its way. */
export async function downloadMediaChunks<T>(
  { io, presignMedia, createTransferWorkspace }: DownloadPorts,
  owner: string,
  options: DownloadOptions<T>,
): Promise<T> {
  const { kind, refs, size, onProgress, publish } = options
  const stop = createStop(options.signal)
  const { signal } = stop
  const report = createReport(onProgress, signal)
  const trace = startMediaTransferPerf(kind, 'receive', size)
  const sizes = refs.map((ref) => ref.size)
  const received = refs.map(() => 0)
  // What travels is each piece with its seal, so progress is measured against this sum and not
  // against the plain size.
  const sealedBytes = size + SEAL_BYTES * refs.length
  let stage = 'prepare_storage'
  let index = 0
  let workspace: TransferWorkspace | undefined
  let output: TransferOutput | undefined
  let fetching: TransferNetworkStage<TransferFile> | undefined

  const requiredBytes = () => downloadRequiredBytes(sizes, index, workspace?.bytesOnDisk() ?? 0)

  function fetchPiece(at: number, into: TransferWorkspace): TransferNetworkStage<TransferFile> {
    const { sha256, size } = refs[at]
    const length = size + SEAL_BYTES

    function onRatio(ratio: number): void {
      // A retry counts its ratio from the start again. Keeping the larger number stops the total
      // from running backwards, and the cap of 0.99 below leaves 1 for the moment when publish has
      // succeeded.
      received[at] = Math.max(received[at], length * ratio)
      const sum = received.reduce((total, bytes) => total + bytes, 0)
      report(Math.min(0.99, sum / sealedBytes))
    }

    return startTransferNetwork(
      'download_chunk',
      async (notifyStarted) => {
        // Asked for inside the work, so that a retry gets a new address.
        const url = await presignMedia(mediaKey(sha256), 'get')
        assertTransferActive(signal)
        const fetched = io.downloadTransferFile(url, length, onRatio, into, signal)
        // Called once the request has begun, not when it ends: the loop is waiting for this to
        // start opening the piece it already has.
        notifyStarted()
        return fetched
      },
      signal,
    )
  }

  /** A full disk has many faces, and the user can do something about it. */
  async function classified(error: unknown): Promise<unknown> {
    try {
      // A storage error carries the stage at which it arose. For anything else, the last stage the
      // loop entered has to do.
      const known = error instanceof TransferStorageError ? error.storage.stage : stage
      const required = requiredBytes()
      const availableBytes = await io.availableTransferBytes()
      const storage = { stage: known, requiredBytes: required, availableBytes }
      const failure = classifyTransferStorageError(error, storage)
      if (failure instanceof TransferStorageError) {
        const { code, cause } = failure
        const causeCode = Object(cause).code
        console.warn('[transfer-download] storage_failed', { kind, code, ...storage, causeCode })
      }
      return failure
    } catch (contextError) {
      // Trouble while gathering the facts must not hide the first error, so that one is passed on
      // as it came.
      const described = describeFailure(contextError)
      console.warn('[transfer-download] storage_context_failed', described)
      return error
    }
  }

  try {
    assertTransferActive(signal)
    report(0)
    workspace = await createTransferWorkspace(owner)
    await io.assertTransferSpace(requiredBytes(), stage)
    assertTransferActive(signal)
    output = io.createTransferOutput(workspace.file('part'))
    // There must be at least one reference, because the first piece is asked for before the loop
    // looks at the length.
    fetching = fetchPiece(0, workspace)
    let written = 0
    for (; index < refs.length; index++) {
      stage = 'download_chunk'
      const file: TransferFile = await fetching.value
      // index still points at the piece about to be appended, so the room asked for covers it and
      // what follows.
      await io.assertTransferSpace(requiredBytes(), 'prepare_append_chunk')
      if (index + 1 < refs.length) {
        // The previous fetch has been awaited by now, so replacing it leaves one fetch at most for
        // the cleanup to wait for.
        fetching = fetchPiece(index + 1, workspace)
        await yieldTransferNetwork(fetching)
      }
      assertTransferActive(signal)
      stage = 'open_append_chunk'
      const ref = refs[index]
      // written is the plain length appended so far: for pieces of 5, 5 and 2 bytes it is 0, 5 and
      // 10 at the three calls.
      appendTransferChunk(io, { file, ref }, output, written, trace, index + 1)
      written += ref.size
      io.removeTransferTemp(file)
    }
    const wrongTotal = 'Merged media size does not match manifest'
    io.assertTransferFile(output.file, size, 'validate_merged_media', wrongTotal)
    // Closed before publish moves the file. The cleanup closes it again, so close must bear a
    // second call.
    output.close()
    stage = 'save_cache'
    const published = await publish(output.file)
    report(1)
    return published
  } catch (error) {
    // Ends the fetch running ahead, which the cleanup would otherwise wait for to its natural end.
    stop.now()
    const failure = await classified(error)
    trace.fail(stage, failure)
    throw failure
  } finally {
    // The fetch writes into the workspace, so it has to settle before that is disposed of. Its own
    // error is dropped here, so that it cannot replace the outcome already decided.
    await fetching?.value.catch(() => {})
    output?.close()
    await workspace?.dispose()
  }
}
