import { constants } from 'node:fs'
import { copyFile, link, readFile, rm, stat, writeFile } from 'node:fs/promises'
import type { MediaItem } from '@quorl/app-core/domains/message'
import {
  createPendingSources,
  fileValue,
  type MediaSenderPorts,
  type MediaSizeInspector,
  type MediaTransfer,
  type TransferIo,
} from '@quorl/app-core/domains/message/media'
import type { ChatFileAsset } from '../../../bridge/chat/index.ts'
import { photoSize, smallJpeg } from '../../desktop/pictures/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { isPendingSource, isUuid, type MediaCache, PENDING } from './media-cache.ts'

/** A chosen file that may be sent, and, of a video, a PNG of what it shows. */
export interface SendSource {
  readonly path: string
  readonly thumbnail?: Uint8Array
}

export interface SendingPorts {
  readonly cache: MediaCache
  readonly io: TransferIo
  readonly transfer: MediaTransfer
  readonly sizes: MediaSizeInspector
  presignMedia(key: string, method: 'put'): Promise<string>
  readonly uploadCiphertext: MediaSenderPorts['uploadCiphertext']
  assertOwner(did?: string): void
  endOf(signal?: AbortSignal): AbortSignal
}

/** Receivers look at it before they fetch the video. */
const COVER = { side: 1280, quality: 80 }
const PREVIEW = { side: 200, quality: 65 }

const coverOf = (uri: string): string => `${uri}.jpg`

/** Keeps what the account sends, from the choice of a file until it is in the cache. */
export function createSending(ports: SendingPorts) {
  const { cache, io, transfer, sizes, presignMedia, uploadCiphertext, assertOwner, endOf } = ports
  const { sourcePath } = cache
  /** Of which source the bytes are, or a small picture of it. A whole one is on the disk already. */
  const origins = new WeakMap<Uint8Array, { readonly uri: string; readonly isWhole: boolean }>()
  /** What was cached of a source whose message is not ready yet. */
  const early = new Map<string, readonly string[]>()

  const sourceOf = (name: string | undefined): string | undefined =>
    [...early].find(([, names]) => names.some((each) => each === name))?.[0]

  async function removeEarly(uri: string): Promise<void> {
    const names = early.get(uri) ?? []
    early.delete(uri)
    for (const name of names) await cache.remove(name)
  }

  async function discard(uris: readonly string[]): Promise<void> {
    for (const uri of uris.filter(isPendingSource)) {
      for (const file of [uri, coverOf(uri)]) await rm(sourcePath(file), { force: true })
      await removeEarly(uri)
    }
  }

  async function linkOrCopy(from: string, to: string, bytes: number): Promise<void> {
    try {
      await link(from, to)
    } catch (error) {
      if (Object(error).code !== 'EXDEV') throw error
      await io.assertTransferSpace(bytes, 'retain_attachment')
      await copyFile(from, to, constants.COPYFILE_EXCL)
    }
  }

  async function saveCover(uri: string, picture: Uint8Array | undefined): Promise<void> {
    if (!picture?.length) throw new DesktopSessionError('ERR_PREVIEW_FAILED')
    const cover = await smallJpeg(picture, COVER.side, COVER.quality)
    await writeFile(sourcePath(coverOf(uri)), cover, { flag: 'wx', mode: 0o600 })
  }

  async function retainPendingSources(did: string, uris: readonly string[]): Promise<string[]> {
    assertOwner(did)
    for (const uri of uris) await stat(sourcePath(uri))
    assertOwner(did)
    return [...uris] // what was staged belongs to the account already
  }

  const pendingSources = createPendingSources({
    assertTransferSpace: io.assertTransferSpace,
    retainPendingSources,
    removePendingSources: discard,
    pendingSourceSize: async (uri) => (await stat(sourcePath(uri))).size,
    isPendingSource,
    async cacheSentVideo(did: string, item: MediaItem, uri: string) {
      assertOwner(did)
      if (item.thumbnail) await cache.keep(item.thumbnail, sourcePath(coverOf(uri)))
      return cache.keep(item, sourcePath(uri))
    },
    async cacheSentFile(did: string, item: MediaItem, uri: string) {
      assertOwner(did)
      return cache.keep(fileValue(item), sourcePath(uri))
    },
    readCachedImage(_, ref) {
      const name = cache.present(ref, ref.size)
      early.delete(sourceOf(name) ?? '')
      return name
    },
  })

  const sender: MediaSenderPorts = {
    checkLocalMediaSize: sizes.checkLocalMediaSize,
    presignMedia,
    uploadCiphertext,
    uploadMediaChunks: (uri, options) =>
      transfer.uploadMediaChunks(uri, { ...options, signal: endOf(options.signal) }),

    async readBytes(uri) {
      await removeEarly(uri) // of an attempt that has failed
      const bytes = await readFile(sourcePath(uri))
      origins.set(bytes, { uri, isWhole: true })
      return bytes
    },

    async measureImage(bytes) {
      const size = await photoSize(bytes).catch(() => undefined)
      return size && { w: size.width, h: size.height }
    },

    async resolveVideoCover(uri) {
      await stat(sourcePath(coverOf(uri)))
      return coverOf(uri)
    },

    async saveCachedImage(did, ref, bytes) {
      assertOwner(did)
      const { uri, isWhole } = origins.get(bytes) ?? {}
      const isKept = uri !== undefined && isWhole
      const name = await (isKept ? cache.keep(ref, sourcePath(uri)) : cache.write(ref, bytes))
      // Whoever opens the chat next does not wait for it.
      await cache.tile(name).catch(() => {})
      if (uri !== undefined) {
        early.set(uri, [...(early.get(uri) ?? []), name])
        if (!cache.exists(uri)) await removeEarly(uri) // the message was deleted meanwhile
      }
      return name
    },

    async imagePreviewBytes(name) {
      const preview = await smallJpeg(
        await readFile(sourcePath(name)),
        PREVIEW.side,
        PREVIEW.quality,
      )
      const uri = sourceOf(name)
      if (uri !== undefined) origins.set(preview, { uri, isWhole: false })
      return preview
    },
  }

  return {
    sender,
    pendingSources,
    discard,

    async stage(
      { id, bytes, sendAs }: Pick<ChatFileAsset, 'id' | 'bytes' | 'sendAs'>,
      { path, thumbnail }: SendSource,
    ): Promise<string> {
      if (!isUuid(id)) throw new DesktopSessionError('ERR_FILE_GRANT')
      const uri = PENDING + id
      assertOwner()
      await cache.makeDirectory()
      await linkOrCopy(path, sourcePath(uri), bytes)
      try {
        if (sendAs === 'video') await saveCover(uri, thumbnail)
        assertOwner()
        return uri
      } catch (error) {
        await discard([uri])
        throw error
      }
    },
  }
}
