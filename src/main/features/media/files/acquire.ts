/*
 * Takes what the user chose, copies it into the store one item after the other, and works out how
 * each is shown and sent. The bytes decide the format, and the host then decodes a picture or
 * probes a film for its size and cover. Each finished entry goes to `keep` at once, and an item
 * that fails becomes a named refusal. The scope is checked again after slow steps, since the
 * window or session may have gone meanwhile, and that ends the whole run.
 */
import { randomUUID } from 'node:crypto'
import {
  FilePlatformError,
  type FileSnapshot,
  type FileStore,
  fileError,
} from '@quorl/platform-desktop/files'
import type { ChatFileSelection } from '../../../../bridge/chat/index.ts'
import {
  type ChatFileEntry,
  fileResource,
  formatOf,
  type MediaFormat,
  pictureResource,
} from './entry.ts'
import type { ChatFileScope, FileGrants } from './grants.ts'
import type { NativeFileHost, VideoProbe } from './native-host.ts'
import type { MediaResources } from './resources.ts'

export type FileItem =
  { readonly path: string } | { readonly name: string; readonly bytes: Uint8Array }

export interface AcquirePorts {
  readonly store: FileStore
  readonly host: Pick<NativeFileHost, 'image' | 'video'>
  readonly grants: Pick<FileGrants, 'assertValid'>
  readonly resources: MediaResources
}

type Source = ChatFileSelection['source']
type Rejected = ChatFileSelection['rejected'][number]

/**
 * These codes reach the user as they are; other refusals are told as an unavailable file.
 */
const TOLD = ['ERR_FILE_TOO_LARGE', 'ERR_MEDIA_UNSUPPORTED']

/**
 * Splits at both kinds of slash, so a path from either family of systems gives its last part.
 */
const itemName = (item: FileItem): string =>
  'path' in item ? (item.path.split(/[/\\]/).at(-1) ?? '') : item.name

/** Copies what the user chose, and finds out how each file is shown and sent. */
export function createAcquire({ store, host, grants, resources }: AcquirePorts) {
  // A failed decode gives undefined and no error, so the picture can still be sent, just without a
  // thumbnail.
  async function pictureOf(bytes: Uint8Array) {
    try {
      return await host.image(bytes)
    } catch {
      console.warn('[desktop-files] image_decode_failed', { code: 'ERR_PREVIEW_FAILED' })
    }
  }

  async function filmOf(
    scope: ChatFileScope,
    snapshot: FileSnapshot,
    { mime, supported }: MediaFormat,
    source: Source,
  ): Promise<VideoProbe | undefined> {
    // The host reads the film through a url, so the copy is registered for the probe alone and
    // removed again in `finally`.
    const url = resources.add(fileResource(store, scope, snapshot, mime))
    try {
      return await host.video(scope.windowId, url, 'thumbnail')
    } catch {
      // Refused just when the format is unsupported and the user asked for media. From other
      // sources the film comes out undefined and is sent as a file.
      if (!supported && source === 'media-picker') {
        throw new FilePlatformError('ERR_MEDIA_UNSUPPORTED')
      }
      console.warn('[desktop-files] video_decode_failed', { code: 'ERR_PREVIEW_FAILED' })
    } finally {
      resources.remove(url)
    }
  }

  async function describe(
    scope: ChatFileScope,
    snapshot: FileSnapshot,
    source: Source,
  ): Promise<ChatFileEntry> {
    grants.assertValid(scope)
    const bytes = await store.read(snapshot)
    const format = formatOf(bytes, 'inspect_failed')
    const { kind, mime, supported } = format
    const isFile = source === 'file-picker' || source === 'paste-files'
    // An unsupported video gets past this, because the host may turn out to play it.
    if (source === 'media-picker' && kind !== 'video' && !supported) {
      throw new FilePlatformError('ERR_MEDIA_UNSUPPORTED')
    }
    const picture = kind === 'image' && supported ? await pictureOf(bytes) : undefined
    grants.assertValid(scope)
    // A supported film is probed even when chosen as a file, for its cover; an unsupported one
    // chosen that way is not.
    const isPlayed = kind === 'video' && (supported || !isFile)
    const film = isPlayed ? await filmOf(scope, snapshot, format, source) : undefined
    grants.assertValid(scope)

    // What was decoded comes before what the header says. A picture too heavy to decode still has
    // its header size.
    const { width, height } = film ?? picture ?? format
    const durationMs = film?.durationMs ?? format.durationMs
    const { thumbnail } = film ?? picture ?? {}
    // A film that nothing here can play has no cover, and is sent as a file all the same.
    const isShown = kind === 'video' ? film !== undefined : supported
    // For a film the url serves the copy itself, for a picture the small PNG. Without a thumbnail
    // no url is registered.
    const shown =
      film || !thumbnail
        ? fileResource(store, scope, snapshot, mime)
        : pictureResource(scope, snapshot, 'image/png', thumbnail)
    // No await follows the last check of the scope, so the url below is registered while the scope
    // is still valid. As for `sendAs`, the same supported picture is an 'image' from the media
    // picker and a 'file' from the file picker.
    const asset = {
      id: randomUUID(),
      token: randomUUID(),
      name: snapshot.name,
      bytes: snapshot.size,
      mime,
      ...(width !== undefined && { width, height }),
      ...(durationMs !== undefined && { durationMs }),
      sendAs: isShown && !isFile && kind !== 'file' ? kind : 'file',
      ...(thumbnail && { displayUrl: resources.add(shown) }),
    } as const
    return { scope, snapshot, asset, format, thumbnail, references: 1 }
  }

  async function take(scope: ChatFileScope, source: Source, item: FileItem) {
    const snapshot = await ('path' in item
      ? store.capture(item.path)
      : store.captureBytes(item.bytes, item.name))
    // The copy exists from here on. An error has to release it, because no entry was made that
    // could do so later.
    try {
      return await describe(scope, snapshot, source)
    } catch (error) {
      await store.release(snapshot)
      throw error
    }
  }

  /** `keep` gets each entry at once, so that whatever ends the whole lets go of all of them. */
  return async (
    scope: ChatFileScope,
    source: Source,
    items: readonly FileItem[],
    keep: (entry: ChatFileEntry) => void,
  ): Promise<readonly Rejected[]> => {
    const rejected: Rejected[] = []
    for (const item of items) {
      try {
        grants.assertValid(scope)
        keep(await take(scope, source, item))
      } catch (error) {
        // Tells a bad file from a scope that has ended: the latter throws again here and leaves
        // the loop.
        grants.assertValid(scope)
        const code = fileError(error)
        // A full disk would fail the next items as well, so it ends the run and is not listed as a
        // refusal.
        if (code === 'ERR_DISK_FULL') throw error
        console.warn('[desktop-files] selection_rejected', { source, code })
        const told = TOLD.includes(code) ? code : 'ERR_FILE_UNAVAILABLE'
        rejected.push({ name: itemName(item), code: told })
      }
    }
    return rejected
  }
}
