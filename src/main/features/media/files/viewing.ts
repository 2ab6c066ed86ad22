import { randomUUID } from 'node:crypto'
import { FilePlatformError, type FileStore, fileError } from '@quorl/platform-desktop/files'
import type { FilePreview } from '../../../../bridge/media/index.ts'
import { desktopTrace } from '../../../desktop/log/index.ts'
import { viewerPicture } from '../../../desktop/pictures/index.ts'
import { type ChatFileEntry, fileResource, formatOf, pictureResource } from './entry.ts'
import { safeName } from './exports.ts'
import type { ChatFileScope, FileGrants } from './grants.ts'
import type { Held, Selected } from './held-files.ts'
import type { NativeFileHost } from './native-host.ts'
import type { MediaResources } from './resources.ts'

export interface ViewingPorts {
  readonly store: Pick<FileStore, 'capture' | 'read' | 'release'>
  readonly host: Pick<NativeFileHost, 'image' | 'video'>
  readonly grants: Pick<FileGrants, 'assertValid'>
  readonly held: Pick<Held, 'assertRoom' | 'entryOf' | 'select'>
  readonly resources: MediaResources
}

/** More than this would hold up the page, and everything else, on its way there. */
const HEAVY_PICTURE_BYTES = 25 * 1024 * 1024

/** What a log may tell of a codec, which a stranger has named. */
const CODEC = /^[a-zA-Z0-9 -]{1,12}$/
const MOST_CODECS = 8

const previewFailed = (event: string): Error => {
  console.warn(`[desktop-files] ${event}`, { code: 'ERR_PREVIEW_FAILED' })
  return new FilePlatformError('ERR_PREVIEW_FAILED')
}

/** Shows pictures and films at their full size, and takes in those that were received. */
export function createViewing({ store, host, grants, held, resources }: ViewingPorts) {
  /** Only a picture that can be drawn reaches the page. */
  async function openPicture({ scope, snapshot, format }: ChatFileEntry) {
    const bytes = await store.read(snapshot)
    try {
      const { width, height } = await host.image(bytes)
      const resource =
        bytes.length > HEAVY_PICTURE_BYTES
          ? pictureResource(scope, snapshot, 'image/webp', await viewerPicture(bytes))
          : fileResource(store, scope, snapshot, format.mime)
      return { width, height, resource }
    } catch {
      throw previewFailed('preview_failed')
    }
  }

  return {
    async preview(
      scope: ChatFileScope,
      assetId: string,
      allowHostVideo: boolean,
      attempt: string | undefined,
    ): Promise<FilePreview> {
      const entry = held.entryOf(scope, assetId)
      const { kind, mime, supported, failed } = entry.format
      if (!supported && !(kind === 'video' && allowHostVideo)) return { status: 'unsupported' }
      if (failed) throw new FilePlatformError('ERR_PREVIEW_FAILED')
      const ready = { status: 'ready', kind, mime, supported } as const
      if (kind !== 'video') {
        const { resource, ...size } = await openPicture(entry)
        held.entryOf(scope, assetId)
        return { ...ready, ...size, displayUrl: resources.add({ ...resource, attempt }) }
      }

      const film = fileResource(store, entry.scope, entry.snapshot, mime)
      const displayUrl = resources.add({ ...film, attempt })
      try {
        const found = await host.video(scope.windowId, displayUrl, 'preview', attempt)
        held.entryOf(scope, assetId)
        const { width, height, durationMs } = found
        return { ...ready, displayUrl, width, height, durationMs }
      } catch {
        resources.remove(displayUrl)
        if (!supported) return { status: 'unsupported' }
        throw previewFailed('video_preview_failed')
      }
    },

    async registerDownloaded(
      scope: ChatFileScope,
      path: string,
      name: string | undefined,
      attempt: string | undefined,
    ): Promise<Selected> {
      const trace = (event: string, fields: object = {}) => {
        if (attempt) desktopTrace(`video.${event}`, { attempt, ...fields })
      }
      trace('capture')
      const saveName = name === undefined ? undefined : safeName(name)
      const capture = () => store.capture(path, saveName)
      // What was just sent loses its other names about now, which looks like a change of the file.
      const snapshot = await capture()
        .catch(capture)
        .catch((error) => {
          trace('capture-failed', { code: fileError(error) })
          throw error
        })
      try {
        grants.assertValid(scope)
        const content = await store.read(snapshot).catch((error) => {
          trace('inspect-failed', { stage: 'read' })
          throw error
        })
        const format = formatOf(content, 'downloaded_inspect_failed', (found) => {
          const codecs = found.filter((codec) => CODEC.test(codec)).slice(0, MOST_CODECS)
          trace('codecs', { codecs: codecs.join(',') })
        })
        const { failed, mime, ...facts } = format
        const bytes = snapshot.size
        if (failed) trace('inspect-failed', { stage: 'container' })
        else trace('inspect', { ...facts, bytes })
        grants.assertValid(scope)
        held.assertRoom()
        const ids = { id: randomUUID(), token: randomUUID() }
        const asset = { ...ids, name: snapshot.name, bytes, mime, sendAs: 'file' } as const
        const entry = { scope, snapshot, asset, format, references: 1 }
        return held.select(scope, [entry], { source: 'file-picker', rejected: [] })
      } catch (error) {
        await store.release(snapshot)
        throw error
      }
    },
  }
}
