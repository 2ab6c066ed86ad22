/*
 * Resolves a picture to its URI in the cache, fetching and opening it when it is not there.
 * Callers who ask for the same cache key share one job, found through the jobs map, and each waits
 * on that job or on its own signal, whichever settles first. A job has its own controller, so one
 * caller's cancelling does not end it. It is aborted when the last consumer has gone.
 */
import { mediaKey, ServiceError } from '../../../gateways/index.ts'
import { describeFailure } from '../../../lib/index.ts'
import { type MediaFrameRef, SEAL_BYTES } from '../frames/index.ts'
import { imageCacheKey } from './cache-keys.ts'
import type { OnProgress } from './progress.ts'
import { openFromFrame } from './transfer-chunks.ts'

export interface ImageTransferPorts {
  readCachedImage(owner: string, ref: MediaFrameRef): string | undefined
  /** The address at which this one object may be fetched. It is never logged. */
  presignMedia(key: string, method: 'get'): Promise<string>
  /** Gives exactly this many bytes. */
  downloadImageCiphertext(
    url: string,
    expectedBytes: number,
    onProgress: OnProgress,
    signal: AbortSignal,
  ): Promise<Uint8Array>
  /** Gives its URI. */
  saveCachedImage(owner: string, ref: MediaFrameRef, bytes: Uint8Array): Promise<string>
}

interface ResolveOptions {
  readonly signal?: AbortSignal
  readonly onProgress?: OnProgress
}

interface Job {
  readonly uri: Promise<string>
  readonly controller: AbortController
  readonly consumers: Set<ResolveOptions>
  progress: number
}

const cancelled = () => new ServiceError('ERR_IMAGE_CANCELLED', 'Image transfer cancelled')

function assertActive(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw cancelled()
}

/** Whoever asks for a picture that is on its way waits for the same one. */
export function createImageTransfer(ports: ImageTransferPorts) {
  const { readCachedImage, presignMedia, downloadImageCiphertext, saveCachedImage } = ports
  const jobs = new Map<string, Job>()

  async function load(
    owner: string,
    ref: MediaFrameRef,
    onProgress: OnProgress,
    signal: AbortSignal,
  ): Promise<string> {
    try {
      const url = await presignMedia(mediaKey(ref.sha256), 'get')
      assertActive(signal)
      const length = ref.size + SEAL_BYTES
      const ciphertext = await downloadImageCiphertext(url, length, onProgress, signal)
      assertActive(signal)
      return await saveCachedImage(owner, ref, openFromFrame(ciphertext, ref))
    } catch (error) {
      // After an abort, whatever error the stopped request gave is turned into a cancellation, and
      // nothing is logged.
      assertActive(signal)
      const sha256 = ref.sha256.slice(0, 12)
      console.warn('[image-transfer] load_failed', { sha256, ...describeFailure(error) })
      throw error
    }
  }

  function start(key: string, owner: string, ref: MediaFrameRef): Job {
    const controller = new AbortController()
    const consumers = new Set<ResolveOptions>()

    function onProgress(ratio: number): void {
      const next = Math.min(0.99, ratio)
      // Progress only rises, and nobody is told anything after an abort. It stays at 0.99 at most,
      // since the picture still has to be opened and saved.
      if (next <= job.progress || controller.signal.aborted) return
      job.progress = next
      for (const consumer of consumers) consumer.onProgress?.(next)
    }

    // The callbacks name job before it is assigned below. That works because load awaits the
    // address before it can report progress, and the finally callback runs later still.
    const uri = load(owner, ref, onProgress, controller.signal).finally(() => {
      // An aborted job may already have been replaced under the same key, and the newer one must
      // stay.
      if (jobs.get(key) === job) jobs.delete(key)
    })
    uri.catch(() => {}) // all who waited may have left
    const job: Job = { uri, controller, consumers, progress: 0 }
    jobs.set(key, job)
    return job
  }

  function running(key: string): Job | undefined {
    const job = jobs.get(key)
    // An aborted job stays in the map until its promise settles. Joining it would hand a new
    // caller someone else's cancellation, so it counts as absent and a new one is started.
    return job?.controller.signal.aborted ? undefined : job
  }

  return {
    /** The URI of the picture in the cache. Whoever leaves disturbs nobody else who waits. */
    async resolveImageUri(
      owner: string,
      ref: MediaFrameRef,
      options: ResolveOptions = {},
    ): Promise<string> {
      const { signal, onProgress } = options
      assertActive(signal)
      const cached = readCachedImage(owner, ref)
      if (cached) return cached
      const key = imageCacheKey(owner, ref)
      const job = running(key) ?? start(key, owner, ref)
      // A copy, because the set goes by identity: two calls with the same options object would
      // otherwise count as one, and the first to leave would remove both.
      const consumer = { ...options }
      job.consumers.add(consumer)
      // Tells a latecomer at once how far the shared job has come.
      onProgress?.(job.progress)
      const { promise: left, reject } = Promise.withResolvers<never>()
      const leave = () => reject(cancelled())
      signal?.addEventListener('abort', leave, { once: true })
      try {
        return await Promise.race([job.uri, left])
      } finally {
        signal?.removeEventListener('abort', leave)
        job.consumers.delete(consumer)
        // Reached on success, failure and cancelling alike. With two waiting, the first to leave
        // brings the count to 1 and the job runs on; the second brings it to 0 and stops it.
        if (job.consumers.size === 0) job.controller.abort()
      }
    },
  }
}
