import { randomUUID } from 'node:crypto'
import { ALBUM_DOWNLOAD_CONCURRENCY, type ChatMessage } from '@quorl/app-core/domains/message'
import { mapConcurrent } from '@quorl/app-core/lib'
import type { AssetDownload } from '../../../../bridge/chat/index.ts'
import type { ErrorCode } from '../../../../bridge/index.ts'
import { desktopTrace } from '../../../desktop/log/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { CreateThreadFeature } from '../../chat/index.ts'
import type { ChatFiles } from '../files/chat-files.ts'
import { localFilesOf } from './local-files.ts'
import { assetsOf, isVisual, type MediaAsset } from './media-assets.ts'
import { createViewer, type OpenViewer } from './viewer.ts'

type ShownFiles = Pick<
  ChatFiles,
  'openDownloaded' | 'preview' | 'registerDownloaded' | 'release' | 'saveAs' | 'voiceUrl'
>

type Intent = 'preview' | 'open' | 'save-as' | 'open-external' | 'reveal-file' | 'background'

interface Resolved extends MediaAsset {
  readonly row: ChatMessage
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
const VIEWED = /\.(jpe?g|png|webp|gif|mp4|m4v|mov|webm)$/i
const VIEWED_TYPE = /^(image|video)\//

const isFilm = ({ kind, item, name }: MediaAsset): boolean =>
  kind === 'video' || item.mime.startsWith('video/') || FILM.test(name)

function codeOf(error: unknown, other: ErrorCode): ErrorCode {
  const { code } = Object(error)
  if (FULL.includes(code)) return 'ERR_DISK_FULL'
  return TOLD.includes(code) ? code : other
}

const fail = (code: ErrorCode): never => {
  throw new DesktopSessionError(code)
}

/** Fetches the files of a chat's messages, and shows, saves and opens them. */
export const createChatMediaActions =
  (files: ShownFiles): CreateThreadFeature =>
  (thread) => {
    const { data, scope, window, notify } = thread
    const { session } = scope
    const transfers = new Map<string, AbortController>()
    const downloads = new Map<string, AssetDownload>()
    /** By message. A cancelled picture ends its whole album. */
    const albums = new Map<string, { readonly ids: readonly string[]; isCancelled: boolean }>()
    /** Of messages that have left since. What was begun under such an id goes on. */
    const formerIds = new Set<string>()
    const viewer = createViewer(cancelTransfer)
    let isClosed = false
    let isHidden = false
    /** What was told last, for as long as nothing of it changes. */
    let shown: { readonly key: readonly unknown[]; readonly value: Record<string, AssetDownload> }
    let changes = 0

    function setDownload(assetId: string, download?: AssetDownload): void {
      if (download) downloads.set(assetId, download)
      else if (!downloads.delete(assetId)) return
      changes++
    }

    function cancelTransfer(assetId: string): void {
      transfers.get(assetId)?.abort()
      transfers.delete(assetId) // it may take a while to end, and the user ask again meanwhile
      setDownload(assetId)
    }

    function resolveAsset(assetId: string): Resolved {
      const slash = assetId.lastIndexOf('/')
      const row = thread.getMessage(assetId.slice(0, Math.max(0, slash)))
      const asset = assetsOf(row).find(({ id }) => id.slice(row.id.length) === assetId.slice(slash))
      return asset ? { ...asset, row } : fail('ERR_MESSAGE_NOT_FOUND')
    }

    const visualIds = (): string[] =>
      thread
        .readConversation()
        .conversation.messages.flatMap((row) => assetsOf(row).filter(isVisual))
        .map(({ id }) => id)

    const stepsFrom = (asset: MediaAsset): readonly string[] =>
      isVisual(asset) ? visualIds() : [asset.id]

    const knownSteps = (assetId: string) => (viewer.shows(assetId) ? viewer.sequence() : undefined)

    async function releaseFile(selectionId: string): Promise<void> {
      try {
        await files.release(window.id, session, selectionId)
      } catch {
        console.warn('[desktop-chat] grant_release_failed', { code: 'ERR_FILE_GRANT' })
      }
    }

    /** Gives what the viewer shows of a file that was taken in. */
    async function open(asset: Resolved, fileId: string, attempt?: string): Promise<OpenViewer> {
      const { id: assetId, item } = asset
      const start = { assetId, positionMs: 0, playing: !isHidden }
      if (asset.kind === 'voice') {
        const displayUrl = files.voiceUrl(window.id, session, fileId, item.mime)
        return { ...start, status: 'voice', displayUrl, durationMs: item.durationMs ?? 0 }
      }
      const preview = await files.preview(window.id, session, fileId, true, attempt)
      if (preview.status === 'unsupported') return { status: 'unsupported', assetId }
      const { displayUrl, kind } = preview
      if (kind !== 'video') return { status: 'image', assetId, displayUrl }
      const durationMs = item.durationMs ?? preview.durationMs ?? 0
      return { ...start, status: 'video', displayUrl, durationMs, logAttempt: attempt }
    }

    async function act(assetId: string, intent: Intent, sequence?: readonly string[]) {
      const { attachmentMedia: media } = data
      const asset = resolveAsset(assetId)
      const { id, item, kind, name, bytes: totalBytes, row } = asset
      if (transfers.has(id)) fail('ERR_BUSY')
      const cached = localFilesOf(media).pathOf(asset)
      const attempt = isFilm(asset) ? randomUUID() : undefined
      const begun = performance.now()
      const trace = (event: string, fields: object) => {
        if (attempt) desktopTrace(`video.${event}`, { attempt, ...fields })
      }
      const sinceBegun = () => Math.round(performance.now() - begun)
      trace('open', { intent, cached: cached !== undefined, bytes: totalBytes })

      const opensFile = intent === 'open' && kind === 'file'
      let isViewing = intent === 'preview' || (intent === 'open' && !opensFile)
      if (isViewing) viewer.show({ status: 'loading', assetId: id }, sequence ?? stepsFrom(asset))
      let generation = viewer.generation()
      const transfer = new AbortController()
      const { signal } = transfer
      const isOver = () =>
        isClosed ||
        signal.aborted ||
        ((isViewing || opensFile) && generation !== viewer.generation())
      function assertWanted(): void {
        if (isOver()) fail('ERR_STALE_SESSION')
        const isSame = resolveAsset(id).row.text === row.text
        // That of an own message changes when its files are stored.
        if (!isSame && !row.fromMe) fail('ERR_MESSAGE_NOT_FOUND')
      }

      transfers.set(id, transfer)
      let isDownloading = true
      let held: string | undefined
      if (cached === undefined) {
        setDownload(id, { status: 'downloading', completedBytes: 0, totalBytes })
      }
      notify()
      try {
        let percent = 0
        const path =
          cached ??
          (await media.obtain(item, kind, {
            signal,
            onProgress(ratio) {
              const next = Math.floor(ratio * 100)
              if (next === percent || isClosed || signal.aborted) return
              percent = next
              const completedBytes = Math.round(totalBytes * ratio)
              setDownload(id, { status: 'downloading', completedBytes, totalBytes })
              notify()
            },
          }))
        trace('local', { ms: sinceBegun() })
        if (cached === undefined) localFilesOf(media).changed()
        assertWanted()
        isDownloading = false
        setDownload(id)
        notify()
        if (intent === 'background') return
        if (intent === 'open-external' || intent === 'reveal-file') {
          const reveal = intent === 'reveal-file'
          await files.openDownloaded(window.id, session, path, name, reveal, assertWanted)
          return
        }

        const taken = await files.registerDownloaded(window.id, session, path, name, attempt)
        const { selectionId, items, rejected } = taken.selection
        held = selectionId
        assertWanted()
        const file = items[0] ?? fail(rejected[0]?.code ?? 'ERR_FILE_UNAVAILABLE')
        if (intent === 'save-as') {
          await files.saveAs(window.id, session, file.id, assertWanted)
          return
        }
        if (opensFile) {
          const isViewed = [file.mime, item.mime].some((mime) => VIEWED_TYPE.test(mime))
          if (!isViewed && !VIEWED.test(name)) {
            await files.openDownloaded(window.id, session, path, name, false, assertWanted)
            return
          }
          viewer.show({ status: 'loading', assetId: id }, sequence ?? [id])
          isViewing = true
          generation = viewer.generation()
          notify()
        }
        const next = await open(asset, file.id, attempt)
        assertWanted()
        if (next.status === 'unsupported') {
          trace('unsupported', {})
          viewer.change(next)
          return
        }
        viewer.change(next, () => void releaseFile(selectionId))
        held = undefined
      } catch (error) {
        if (isOver()) return // nobody waits for it any more
        const code = codeOf(error, isDownloading ? 'ERR_DOWNLOAD_FAILED' : 'ERR_PREVIEW_FAILED')
        const stage = isDownloading ? 'obtain' : 'preview'
        trace('failed', { stage, code, ms: sinceBegun() })
        if (isViewing && code === 'ERR_MEDIA_UNSUPPORTED') {
          viewer.change({ status: 'unsupported', assetId: id })
          return
        }
        const failed = { status: 'failed', error: { code } } as const
        if (isDownloading || code === 'ERR_DISK_FULL') setDownload(id, failed)
        if (isViewing) {
          const isBackToTile = isDownloading && isVisual(asset)
          viewer.change(
            isBackToTile ? { status: 'thumbnail', assetId: id } : { ...failed, assetId: id },
          )
        }
        console.warn('[desktop-chat] media_action_failed', { intent, code })
        throw new DesktopSessionError(code)
      } finally {
        if (held) void releaseFile(held)
        if (transfers.get(id) === transfer) {
          transfers.delete(id)
          if (downloads.get(id)?.status === 'downloading') setDownload(id)
        }
        notify()
      }
    }

    /** Shows what is here, and else its small picture, from which it can be downloaded. */
    async function preview(assetId: string, steps = knownSteps(assetId)): Promise<void> {
      const asset = resolveAsset(assetId)
      const { id } = asset
      if (!isVisual(asset)) return act(id, 'preview')
      const sequence = steps ?? visualIds()
      const local = localFilesOf(data.attachmentMedia)
      if (!transfers.has(id) && local.pathOf(asset)) return act(id, 'preview', sequence)
      local.lookAgain()
      viewer.show({ status: 'thumbnail', assetId: id }, sequence)
      notify()
    }

    async function downloadAlbum({ row }: Resolved): Promise<void> {
      const assets = assetsOf(row)
      const ids = assets.map(({ id }) => id)
      if (albums.has(row.id) || ids.some((id) => transfers.has(id))) fail('ERR_BUSY')
      const album = { ids, isCancelled: false }
      albums.set(row.id, album)
      // It ends with the last picture that is on its way: until then, all can be cancelled.
      const failures: unknown[] = []
      try {
        await mapConcurrent(assets, ALBUM_DOWNLOAD_CONCURRENCY, async (asset) => {
          if (isClosed || album.isCancelled || failures.length > 0) return
          if (thread.getMessage(row.id).text !== row.text) fail('ERR_MESSAGE_NOT_FOUND')
          if (localFilesOf(data.attachmentMedia).pathOf(asset)) return
          await act(asset.id, 'background').catch((error) => failures.push(error))
        })
        if (failures.length > 0 && !album.isCancelled) throw failures[0]
      } finally {
        if (albums.get(row.id) === album) albums.delete(row.id)
      }
    }

    function downloadInBackground(assetId: string): Promise<void> {
      const asset = resolveAsset(assetId)
      const all = assetsOf(asset.row)
      const isAlbum = all.length > 1 && all.every(({ kind }) => kind === 'image')
      return data.attachmentMedia.work.track(() =>
        isAlbum ? downloadAlbum(asset) : act(asset.id, 'background'),
      )
    }

    function cancelAlbum(messageId: string): void {
      const album = albums.get(messageId)
      if (!album) return
      album.isCancelled = true
      albums.delete(messageId)
      for (const id of album.ids) cancelTransfer(id)
    }

    function cancel(assetId: string): void {
      const asset = resolveAsset(assetId)
      const { id, row } = asset
      const steps = knownSteps(id)
      cancelAlbum(row.id)
      cancelTransfer(id)
      if (steps && isVisual(asset)) viewer.show({ status: 'thumbnail', assetId: id }, steps)
      else if (steps) viewer.clear()
      notify()
    }

    function player() {
      const state = viewer.state()
      return state.status === 'video' || state.status === 'voice'
        ? state
        : fail('ERR_INVALID_STATE')
    }

    function play(playing: boolean): void {
      viewer.change({ ...player(), playing: playing && !isHidden })
      notify()
    }

    /** What is gone is neither fetched nor shown any longer. */
    function prune(isThere: (assetId: string) => boolean): void {
      for (const [messageId, { ids }] of albums) if (!ids.every(isThere)) cancelAlbum(messageId)
      for (const id of [...transfers.keys(), ...downloads.keys()]) {
        if (!isThere(id)) cancelTransfer(id)
      }
      viewer.keep(isThere)
    }

    function viewDownloads(rows: readonly ChatMessage[]): Record<string, AssetDownload> {
      const { attachmentMedia: media } = data
      const local = localFilesOf(media)
      const state = viewer.state()
      const heard = state.status === 'voice' ? state.assetId : undefined
      const keyOf = () => [rows, local.version(), heard, changes]
      const key = keyOf()
      if (shown?.key.every((part, at) => part === key[at])) return shown.value
      const assets = new Map(rows.flatMap(assetsOf).map((asset) => [asset.id, asset]))
      prune((id) => assets.has(id) || formerIds.has(id.slice(0, id.lastIndexOf('/'))))
      const value: Record<string, AssetDownload> = {}
      for (const [id, asset] of assets) {
        const isHere = (asset.kind !== 'voice' || id === heard) && local.has(asset)
        const download = downloads.get(id) ?? (isHere ? { status: 'downloaded' } : undefined)
        if (download) value[id] = download
      }
      shown = { key: keyOf(), value }
      return value
    }

    const endWatch = window.controller.subscribe(({ visible, minimized }) => {
      isHidden = !visible || minimized
      const state = viewer.state()
      if (isHidden && 'playing' in state && state.playing) play(false)
    })

    return {
      // The downloads come first: they close a viewer whose message is gone.
      view: ({ conversation }) => ({
        downloads: viewDownloads(conversation.messages),
        viewer: viewer.view(),
      }),

      onSent({ rowId, id }) {
        formerIds.add(rowId)
        viewer.rename(rowId, id)
      },

      commands: {
        download: ({ assetId, intent }) =>
          intent === 'background'
            ? downloadInBackground(assetId)
            : act(assetId, intent, knownSteps(assetId)),
        'save-as': ({ assetId }) => act(assetId, 'save-as'),
        'open-external': ({ assetId }) => act(assetId, 'open-external'),
        'reveal-file': ({ assetId }) => act(assetId, 'reveal-file'),
        preview: ({ assetId }) => preview(assetId),
        'retry-preview': ({ assetId }) => act(assetId, 'preview', knownSteps(assetId)),
        'cancel-download': ({ assetId }) => cancel(assetId),

        'step-media'({ direction }) {
          const state = viewer.state()
          const steps = viewer.sequence()
          const at = state.status === 'closed' ? -1 : steps.indexOf(state.assetId)
          if (at < 0) fail('ERR_INVALID_STATE')
          const next = steps[direction === 'next' ? at + 1 : at - 1]
          return next === undefined ? undefined : preview(next, steps)
        },

        'set-playing': ({ playing }) => play(playing),

        seek({ positionMs }) {
          const state = player()
          viewer.change({ ...state, positionMs: Math.min(positionMs, state.durationMs) })
          notify()
        },

        'close-viewer'() {
          viewer.clear()
          notify()
        },
      },

      close() {
        isClosed = true
        endWatch()
        for (const id of transfers.keys()) cancelTransfer(id)
        viewer.clear()
      },
    }
  }
