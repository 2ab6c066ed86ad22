import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import type { MediaItem } from '@quorl/app-core/domains/message'
import {
  createMediaSender,
  createMediaSizeInspector,
  createMediaTransfer,
  createTransferIo,
  type MediaSender,
  type MediaSenderPorts,
  type MediaSizeInspector,
  type PendingSources,
} from '@quorl/app-core/domains/message/media'
import { didKey } from '@quorl/app-core/lib'
import type { ChatFileAsset } from '../../../bridge/chat/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { createMediaCache, isPendingSource } from './media-cache.ts'
import { createReceiving, type MediaKind, type ObtainOptions } from './receiving.ts'
import { put, UPLOAD_PART } from './requests.ts'
import { createSending, type SendSource } from './sending.ts'
import { createThumbnails, type MediaThumbnail } from './thumbnails.ts'
import {
  createAttachmentTransfer,
  createDownloadWorkspace,
  removeLeftovers,
} from './transfer-files.ts'
import type { AccountTransferWork } from './transfer-work.ts'

/**
 * The files of what an account sends and receives, in a folder of its own. Rows name them by URIs:
 * those of sources that are on their way begin with "pending-media/".
 */
export interface AttachmentMedia {
  readonly work: AccountTransferWork

  /**
   * Where an item lies that was sent or downloaded, or is still to be sent from that URI. Undefined
   * for one that has to be obtained.
   */
  cachedPath(item: MediaItem, kind: MediaKind, uri?: string): string | undefined
  /** Gives the path once the item is there. */
  obtain(item: MediaItem, kind: MediaKind, options?: ObtainOptions): Promise<string>
  thumbnail(
    item: MediaItem,
    uri: string | undefined,
    isVideo: boolean,
    signal?: AbortSignal,
  ): MediaThumbnail | undefined

  /** Takes a chosen file over for sending, without a copy where that is possible. Gives its URI. */
  stage(asset: Pick<ChatFileAsset, 'id' | 'bytes' | 'sendAs'>, source: SendSource): Promise<string>
  /** Removes staged files. Other URIs are left alone. */
  discard(uris: readonly string[]): Promise<void>
  /** What earlier runs had staged. Messages that are still to be sent may need it. */
  readonly leftStaged: readonly string[]

  /** Seals and stores a staged file, and gives the text of its message. */
  readonly mediaUpload: MediaSender
  readonly sizes: MediaSizeInspector
  readonly pendingSources: PendingSources
  /** Stores sealed bytes at an address that the caller got for them. */
  readonly uploadCiphertext: MediaSenderPorts['uploadCiphertext']

  /** Ends all that is under way. Nothing can be begun any more. */
  close(): void
}

export interface AttachmentMediaPorts {
  /** Holds a folder for each account. */
  readonly parent: string
  readonly account: string
  readonly work: AccountTransferWork
  readonly fetch: typeof globalThis.fetch
  /** The address at which this one object may be stored or fetched. It is never logged. */
  presignMedia(key: string, method: 'put' | 'get'): Promise<string>
}

function* parts(bytes: Uint8Array): Generator<Uint8Array> {
  for (let at = 0; at < bytes.length; at += UPLOAD_PART) yield bytes.subarray(at, at + UPLOAD_PART)
}

export function createAttachmentMedia(ports: AttachmentMediaPorts): AttachmentMedia {
  const { parent, account, work, fetch } = ports
  const accountKey = didKey(account)
  if (!/^[0-9a-f]{32}$/.test(accountKey)) throw new DesktopSessionError('ERR_UNAUTHENTICATED')
  const directory = join(parent, accountKey)
  removeLeftovers(directory)
  const cache = createMediaCache(directory, account)
  const leftStaged = cache.pendingUris()
  let isClosed = false

  /** Belongs before and after everything that takes time. */
  function assertOwner(did = account): void {
    work.signal().throwIfAborted()
    if (isClosed || didKey(did) !== accountKey) throw new DesktopSessionError('ERR_STALE_SESSION')
  }

  async function presignMedia(key: string, method: 'put' | 'get'): Promise<string> {
    assertOwner()
    const url = await ports.presignMedia(key, method)
    assertOwner()
    return url
  }

  /** Fires with the account's work, or when nobody wants the transfer any more. */
  const endOf = (signal?: AbortSignal): AbortSignal =>
    signal ? AbortSignal.any([work.signal(), signal]) : work.signal()

  const uploadCiphertext: MediaSenderPorts['uploadCiphertext'] = (url, bytes, onProgress, signal) =>
    work.track(async () => {
      const status = await put(url, Readable.from(parts(bytes)), bytes.length, {
        signal: endOf(signal),
        onBytes: (sent) => onProgress?.(sent / bytes.length),
      })
      if (status < 200 || status > 299) throw new DesktopSessionError('ERR_UPLOAD')
    })

  const sizes = createMediaSizeInspector(cache.inspect)
  const io = createTransferIo(
    createAttachmentTransfer({ directory, fetch, sourcePath: cache.sourcePath }),
  )
  const transfer = createMediaTransfer({
    io,
    presignMedia,
    checkLocalMediaSize: sizes.checkLocalMediaSize,
    createTransferWorkspace: () => createDownloadWorkspace(directory),
  })
  const shared = {
    account,
    cache,
    io,
    transfer,
    sizes,
    presignMedia,
    uploadCiphertext,
    assertOwner,
    endOf,
  }
  const { stage, discard, sender, pendingSources } = createSending(shared)
  const { prepareImageFrame, prepareFileFrame, prepareVideoFrame, prepareVoiceFrame } =
    createMediaSender(sender)
  const { cachedName, receive } = createReceiving(shared)

  const obtainName = (item: MediaItem, kind: MediaKind, options: ObtainOptions) =>
    work.track(() => receive(item, kind, { ...options, signal: endOf(options.signal) }))

  /** What was interrupted is sent by nobody, even if it was ready by then. */
  const tracked =
    <Details>(prepare: (uri: string, details: Details) => Promise<string>) =>
    (uri: string, details: Details): Promise<string> =>
      work.track(async () => {
        const frame = await prepare(uri, details)
        work.signal().throwIfAborted()
        return frame
      })

  const thumbnail = createThumbnails({
    cache,
    cachedName,
    assertOwner,
    obtainPreview: (ref, signal) => obtainName({ ref, mime: 'image/jpeg' }, 'image', { signal }),
  })

  return {
    work,
    stage,
    discard,
    leftStaged,
    mediaUpload: {
      prepareImageFrame: tracked(prepareImageFrame),
      prepareFileFrame: tracked(prepareFileFrame),
      prepareVideoFrame: tracked(prepareVideoFrame),
      prepareVoiceFrame: tracked(prepareVoiceFrame),
    },
    sizes,
    pendingSources,
    uploadCiphertext,

    cachedPath(item, kind, uri = '') {
      if (isClosed) return
      const isStaged = isPendingSource(uri) && cache.exists(uri)
      const name = cachedName(item, kind) ?? (isStaged ? uri : undefined)
      return name && cache.sourcePath(name)
    },
    obtain: async (item, kind, options = {}) =>
      cache.sourcePath(await obtainName(item, kind, options)),
    thumbnail: (item, uri, isVideo, signal) =>
      isClosed || signal?.aborted ? undefined : thumbnail(item, uri, isVideo, signal),

    close() {
      isClosed = true
      work.close()
    },
  }
}

/** Of an account that leaves this installation. */
export const removeAttachments = (parent: string, did: string): Promise<void> =>
  rm(join(parent, didKey(did)), { recursive: true, force: true })
