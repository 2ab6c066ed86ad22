import { randomUUID } from 'node:crypto'
import type { AssetDownload } from '../../../../bridge/chat/index.ts'
import type { ErrorCode } from '../../../../bridge/index.ts'
import { desktopTrace } from '../../../desktop/log/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { ThreadPorts } from '../../chat/index.ts'
import { localFilesOf } from './local-files.ts'
import { findAsset, type MediaAsset, type MessageAsset } from './media-assets.ts'

/** Something that is done with a file. */
export interface FileTask {
  readonly asset: MessageAsset
  /** Names the way of a film to the screen in the log. */
  readonly attempt?: string
  /** Gives where the file lies, once it is here. */
  path(): Promise<string>
  /** Fails once it was cancelled, or where the message is gone. */
  assertWanted(): void
  /** Ends it, and nobody hears of a failure. */
  cancel(): void
  /** Also says whether the file itself is here. */
  whenFailed(tell: (code: ErrorCode, isHere: boolean) => void): void
}

const FULL: readonly unknown[] = ['ENOSPC', 'EDQUOT', 'ERR_DISK_FULL', 'ERR_MEDIA_STORAGE_FULL']
const TOLD: readonly unknown[] = [
  'ERR_BUSY',
  'ERR_FILE_UNAVAILABLE',
  'ERR_MEDIA_UNSUPPORTED',
  'ERR_MESSAGE_NOT_FOUND',
  'ERR_PREVIEW_FAILED',
  'ERR_STALE_SESSION',
]

const FILM = /\.(mp4|mov|m4v|webm)$/i

const isFilm = ({ kind, item, name }: MediaAsset): boolean =>
  kind === 'video' || item.mime.startsWith('video/') || FILM.test(name)

function codeOf(error: unknown, other: ErrorCode): ErrorCode {
  const { code } = Object(error)
  if (FULL.includes(code)) return 'ERR_DISK_FULL'
  return TOLD.includes(code) ? code : other
}

/** Gets the files of a chat for whatever is to be done with them. */
export function createFileTasks(thread: ThreadPorts) {
  const { data, notify } = thread
  const running = new Map<string, AbortController>()
  const downloads = new Map<string, AssetDownload>()
  let version = 0

  function setDownload(assetId: string, download?: AssetDownload): void {
    if (download) downloads.set(assetId, download)
    else if (!downloads.delete(assetId)) return
    version++
  }

  function cancel(assetId: string): void {
    running.get(assetId)?.abort()
    running.delete(assetId) // it may take a while to end, and the user ask again meanwhile
    setDownload(assetId)
  }

  async function obtain(asset: MediaAsset, signal: AbortSignal): Promise<string> {
    const { id, item, kind, bytes: totalBytes } = asset
    const { attachmentMedia: media } = data
    let percent = -1
    function onProgress(ratio: number): void {
      const next = Math.floor(ratio * 100)
      if (next === percent || signal.aborted) return
      percent = next
      const completedBytes = Math.round(totalBytes * ratio)
      setDownload(id, { status: 'downloading', completedBytes, totalBytes })
      notify()
    }
    onProgress(0)
    const path = await media.obtain(item, kind, { signal, onProgress })
    localFilesOf(media).changed()
    return path
  }

  return {
    cancel,
    isRunning: (assetId: string): boolean => running.has(assetId),
    downloadOf: (assetId: string): AssetDownload | undefined => downloads.get(assetId),
    /** Another one whenever a download has changed. */
    version: (): number => version,

    /** What belongs to other files is over. */
    keep(isThere: (assetId: string) => boolean): void {
      for (const id of [...running.keys(), ...downloads.keys()]) if (!isThere(id)) cancel(id)
    },

    /** Until the work has ended, the file is busy and can be cancelled. */
    async run(
      asset: MessageAsset,
      intent: string,
      work: (task: FileTask) => Promise<unknown>,
    ): Promise<void> {
      const { id, row, bytes } = asset
      if (running.has(id)) throw new DesktopSessionError('ERR_BUSY')
      const ending = new AbortController()
      const { signal } = ending
      const isCurrent = () => running.get(id) === ending
      running.set(id, ending)

      const here = localFilesOf(data.attachmentMedia).pathOf(asset)
      const attempt = isFilm(asset) ? randomUUID() : undefined
      const begun = performance.now()
      const trace = (event: string, fields: object) => {
        const ms = Math.round(performance.now() - begun)
        if (attempt) desktopTrace(`video.${event}`, { attempt, ms, ...fields })
      }
      trace('open', { intent, cached: here !== undefined, bytes })

      let isHere = false
      let tell: Parameters<FileTask['whenFailed']>[0] | undefined
      function assertWanted(): void {
        if (signal.aborted) throw new DesktopSessionError('ERR_STALE_SESSION')
        const isSame = findAsset(thread, id).row.text === row.text
        // That of an own message changes when its files are stored.
        if (!isSame && !row.fromMe) throw new DesktopSessionError('ERR_MESSAGE_NOT_FOUND')
      }

      try {
        await work({
          asset,
          attempt,
          assertWanted,
          async path() {
            const path = here ?? (await obtain(asset, signal))
            trace('local', {})
            assertWanted()
            isHere = true
            setDownload(id)
            notify()
            return path
          },
          cancel() {
            if (isCurrent()) cancel(id)
          },
          whenFailed(next) {
            tell = next
          },
        })
      } catch (error) {
        if (signal.aborted) return // nobody waits for it any more
        const code = codeOf(error, isHere ? 'ERR_PREVIEW_FAILED' : 'ERR_DOWNLOAD_FAILED')
        trace('failed', { stage: isHere ? 'preview' : 'obtain', code })
        const failed = { status: 'failed', error: { code } } as const
        if (!isHere || code === 'ERR_DISK_FULL') setDownload(id, failed)
        tell?.(code, isHere)
        console.warn('[desktop-chat] media_action_failed', { intent, code })
        throw new DesktopSessionError(code)
      } finally {
        if (isCurrent()) running.delete(id)
        notify()
      }
    },
  }
}
