import { ALBUM_DOWNLOAD_CONCURRENCY, type ChatMessage } from '@quorl/app-core/domains/message'
import { hasCode, mapConcurrent } from '@quorl/app-core/lib'
import type { AssetDownload } from '../../../../bridge/chat/index.ts'
import type { ErrorCode } from '../../../../bridge/index.ts'
import { desktopTrace } from '../../../desktop/log/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { CreateThreadFeature } from '../../chat/index.ts'
import type { ChatFiles } from '../files/chat-files.ts'
import { createFileTasks, type FileTask } from './file-tasks.ts'
import { localFilesOf } from './local-files.ts'
import { assetsOf, findAsset, isVisual, type MessageAsset } from './media-assets.ts'
import { createViewer, type OpenViewer } from './viewer.ts'

type ShownFiles = Pick<
  ChatFiles,
  'openDownloaded' | 'preview' | 'registerDownloaded' | 'release' | 'saveAs' | 'voiceUrl'
>

/** A copy that the window may use until it is released. */
interface Copy {
  readonly id: string
  /** Of the file itself. */
  readonly path: string
  readonly mime: string
  release(): void
}

const VIEWED = /\.(jpe?g|png|webp|gif|mp4|m4v|mov|webm)$/i
const VIEWED_TYPE = /^(image|video)\//

const fail = (code: ErrorCode): never => {
  throw new DesktopSessionError(code)
}

/** Fetches the files of a chat's messages, and shows, saves and opens them. */
export const createChatMediaActions =
  (files: ShownFiles): CreateThreadFeature =>
  (thread) => {
    const { data, scope, window, notify } = thread
    const { session } = scope
    const tasks = createFileTasks(thread)
    /** By message. A cancelled picture ends its whole album. */
    const albums = new Map<string, { readonly ids: readonly string[]; isCancelled: boolean }>()
    const viewer = createViewer()
    let isHidden = false
    /** What was told last, for as long as nothing of it changes. */
    let shown: { readonly key: readonly unknown[]; readonly value: Record<string, AssetDownload> }

    const resolveAsset = (assetId: string) => findAsset(thread, assetId)
    const assetsIn = (rows: readonly ChatMessage[]) =>
      rows.flatMap((row) => assetsOf(row, data.messageNames.shownAs(row.id)))

    const visualIds = (): readonly string[] =>
      assetsIn(thread.readConversation().conversation.messages)
        .filter(isVisual)
        .map(({ id }) => id)

    const knownSteps = (assetId: string) => (viewer.shows(assetId) ? viewer.sequence() : undefined)

    async function releaseFile(selectionId: string): Promise<void> {
      try {
        await files.release(window.id, session, selectionId)
      } catch {
        console.warn('[desktop-chat] grant_release_failed', { code: 'ERR_FILE_GRANT' })
      }
    }

    async function copyOf(task: FileTask): Promise<Copy> {
      const { asset, attempt } = task
      const path = await task.path()
      const taken = await files.registerDownloaded(window.id, session, path, asset.name, attempt)
      const { selectionId, items, rejected } = taken.selection
      const release = () => void releaseFile(selectionId)
      try {
        task.assertWanted()
        const { id, mime } = items[0] ?? fail(rejected[0]?.code ?? 'ERR_FILE_UNAVAILABLE')
        return { id, path, mime, release }
      } catch (error) {
        release()
        throw error
      }
    }

    /** What the viewer shows of it. */
    async function viewOf({ asset, attempt }: FileTask, { id }: Copy): Promise<OpenViewer> {
      const { id: assetId, item } = asset
      const start = { assetId, positionMs: 0, playing: !isHidden }
      if (asset.kind === 'voice') {
        const displayUrl = files.voiceUrl(window.id, session, id, item.mime)
        return { ...start, status: 'voice', displayUrl, durationMs: item.durationMs ?? 0 }
      }
      const preview = await files.preview(window.id, session, id, true, attempt)
      if (preview.status === 'unsupported') {
        if (attempt) desktopTrace('video.unsupported', { attempt })
        return { status: 'unsupported', assetId }
      }
      const { displayUrl, kind } = preview
      if (kind !== 'video') return { status: 'image', assetId, displayUrl }
      const durationMs = item.durationMs ?? preview.durationMs ?? 0
      return { ...start, status: 'video', displayUrl, durationMs, logAttempt: attempt }
    }

    /** The viewer waits for the copy. The task ends if something else is shown meanwhile. */
    async function show(
      task: FileTask,
      coming: Copy | Promise<Copy>,
      steps: readonly string[],
    ): Promise<void> {
      const { asset } = task
      const { id: assetId } = asset
      viewer.show({ status: 'loading', assetId }, steps)
      viewer.whenLeft(task.cancel)
      task.whenFailed((code, isHere) => {
        if (!isHere && isVisual(asset)) viewer.change({ status: 'thumbnail', assetId })
        else viewer.change({ status: 'failed', assetId, error: { code } })
      })
      notify()
      const copy = await coming
      viewer.whenLeft(copy.release)
      const next = await viewOf(task, copy).catch((error): OpenViewer => {
        if (hasCode(error, 'ERR_MEDIA_UNSUPPORTED')) return { status: 'unsupported', assetId }
        throw error
      })
      task.assertWanted()
      viewer.change(next)
    }

    const view = (
      asset: MessageAsset,
      intent: 'open' | 'preview',
      steps = isVisual(asset) ? visualIds() : [asset.id],
    ): Promise<void> => tasks.run(asset, intent, (task) => show(task, copyOf(task), steps))

    const openOutside = ({ asset, assertWanted }: FileTask, path: string, reveal: boolean) =>
      files.openDownloaded(window.id, session, path, asset.name, reveal, assertWanted)

    /** In the viewer if that can show it, else with the system's program. */
    async function open(assetId: string): Promise<void> {
      const asset = resolveAsset(assetId)
      const { id, kind, item, name } = asset
      const steps = knownSteps(id)
      if (kind !== 'file') return view(asset, 'open', steps)
      const begun = viewer.generation()
      return tasks.run(asset, 'open', async (task) => {
        const copy = await copyOf(task)
        const isElsewhere = viewer.generation() !== begun // the user looks at something else by now
        const isViewed = [copy.mime, item.mime].some((mime) => VIEWED_TYPE.test(mime))
        if (!isElsewhere && (isViewed || VIEWED.test(name))) {
          return show(task, copy, steps ?? [id])
        }
        copy.release()
        if (!isElsewhere) await openOutside(task, copy.path, false)
      })
    }

    async function openWithSystem(
      assetId: string,
      intent: 'open-external' | 'reveal-file',
    ): Promise<void> {
      const asset = resolveAsset(assetId)
      return tasks.run(asset, intent, async (task) =>
        openOutside(task, await task.path(), intent === 'reveal-file'),
      )
    }

    async function save(assetId: string): Promise<void> {
      const asset = resolveAsset(assetId)
      return tasks.run(asset, 'save-as', async (task) => {
        const copy = await copyOf(task)
        try {
          await files.saveAs(window.id, session, copy.id, task.assertWanted)
        } finally {
          copy.release()
        }
      })
    }

    const fetchOnly = (asset: MessageAsset) => tasks.run(asset, 'background', (task) => task.path())

    /** Shows what is here, and else its small picture, from which it can be downloaded. */
    async function preview(assetId: string, steps = knownSteps(assetId)): Promise<void> {
      const asset = resolveAsset(assetId)
      const { id } = asset
      if (!isVisual(asset)) return view(asset, 'preview')
      const local = localFilesOf(data.attachmentMedia)
      if (!tasks.isRunning(id) && local.pathOf(asset)) return view(asset, 'preview', steps)
      local.lookAgain()
      viewer.show({ status: 'thumbnail', assetId: id }, steps ?? visualIds())
      notify()
    }

    async function downloadAlbum({ message, row }: MessageAsset): Promise<void> {
      const assets = assetsOf(row, message)
      const ids = assets.map(({ id }) => id)
      if (albums.has(message) || ids.some(tasks.isRunning)) fail('ERR_BUSY')
      const album = { ids, isCancelled: false }
      albums.set(message, album)
      // It ends with the last picture that is on its way: until then, all can be cancelled.
      const failures: unknown[] = []
      try {
        await mapConcurrent(assets, ALBUM_DOWNLOAD_CONCURRENCY, async (asset) => {
          if (album.isCancelled || failures.length > 0) return
          if (thread.getMessage(message).text !== row.text) fail('ERR_MESSAGE_NOT_FOUND')
          if (localFilesOf(data.attachmentMedia).pathOf(asset)) return
          await fetchOnly({ ...asset, message, row }).catch((error) => failures.push(error))
        })
        if (failures.length > 0 && !album.isCancelled) throw failures[0]
      } finally {
        if (albums.get(message) === album) albums.delete(message)
      }
    }

    function downloadInBackground(assetId: string): Promise<void> {
      const asset = resolveAsset(assetId)
      const all = assetsOf(asset.row, asset.message)
      const isAlbum = all.length > 1 && all.every(({ kind }) => kind === 'image')
      return data.attachmentMedia.work.track(() =>
        isAlbum ? downloadAlbum(asset) : fetchOnly(asset),
      )
    }

    function cancelAlbum(message: string): void {
      const album = albums.get(message)
      if (!album) return
      album.isCancelled = true
      albums.delete(message)
      for (const id of album.ids) tasks.cancel(id)
    }

    function cancel(assetId: string): void {
      const asset = resolveAsset(assetId)
      const { id, message } = asset
      const steps = knownSteps(id)
      cancelAlbum(message)
      tasks.cancel(id)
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
      for (const [message, { ids }] of albums) if (!ids.every(isThere)) cancelAlbum(message)
      tasks.keep(isThere)
      viewer.keep(isThere)
    }

    function viewDownloads(rows: readonly ChatMessage[]): Record<string, AssetDownload> {
      const { attachmentMedia: media } = data
      const local = localFilesOf(media)
      const state = viewer.state()
      const heard = state.status === 'voice' ? state.assetId : undefined
      const keyOf = () => [rows, local.version(), heard, tasks.version()]
      const key = keyOf()
      if (shown?.key.every((part, at) => part === key[at])) return shown.value
      const assets = new Map(assetsIn(rows).map((asset) => [asset.id, asset]))
      prune((id) => assets.has(id))
      const value: Record<string, AssetDownload> = {}
      for (const [id, asset] of assets) {
        const isHere = (asset.kind !== 'voice' || id === heard) && local.has(asset)
        const download = tasks.downloadOf(id) ?? (isHere ? { status: 'downloaded' } : undefined)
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

      commands: {
        download({ assetId, intent }) {
          if (intent === 'background') return downloadInBackground(assetId)
          return intent === 'open' ? open(assetId) : save(assetId)
        },
        'save-as': ({ assetId }) => save(assetId),
        'open-external': ({ assetId, action }) => openWithSystem(assetId, action),
        'reveal-file': ({ assetId, action }) => openWithSystem(assetId, action),
        preview: ({ assetId }) => preview(assetId),
        'retry-preview': async ({ assetId }) =>
          view(resolveAsset(assetId), 'preview', knownSteps(assetId)),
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
        endWatch()
        prune(() => false)
      },
    }
  }
