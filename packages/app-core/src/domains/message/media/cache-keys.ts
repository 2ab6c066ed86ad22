import { sha256 } from '@quorl/crypto-app-sdk'
import { ServiceError } from '../../../gateways/index.ts'
import { bytesToHex, canonicalDid, didKey, utf8 } from '../../../lib/index.ts'
import {
  FILE_MAX_BYTES,
  type MediaFrameRef,
  type MediaItem,
  type MediaItemSource,
  mediaItemRefs,
  mediaItemSize,
  mediaItemSource,
  validFileChunks,
} from '../frames/index.ts'

/** A bare reference, or an item with its type. */
export type MediaValue = MediaFrameRef | MediaItem

const isItem = (value: MediaValue): value is MediaItem => 'mime' in value

const refIdentity = ({ sha256, ck, nonce, size }: MediaFrameRef) => [sha256, ck, nonce, size]

function identityOf(value: MediaValue): unknown[] {
  if (!isItem(value)) return refIdentity(value)
  const { version, chunkSize } = value.videoChunks ??
    value.fileChunks ?? { version: 1, chunkSize: 0 }
  const refs = mediaItemRefs(value).map(refIdentity)
  const identity = [value.mime, version, chunkSize, mediaItemSize(value), refs]
  return value.fileChunks ? ['file-chunks', ...identity] : identity
}

/** What an object is called in an account's cache: the account, a slash, and a safe file name. */
export function mediaCacheKey(owner: string, value: MediaValue): string {
  const digest = bytesToHex(sha256(utf8(JSON.stringify(identityOf(value)))))
  return `${didKey(canonicalDid(owner))}/${digest}`
}

export const fileSource = (value: MediaValue): MediaItemSource =>
  isItem(value) ? mediaItemSource(value) : { kind: 'single', ref: value }

export function imageCacheKey(owner: string, ref: MediaFrameRef): string {
  const { sha256, ck, nonce, size } = ref
  const isSized = Number.isSafeInteger(size) && size >= 1 && size <= FILE_MAX_BYTES
  if (sha256 && ck && nonce && isSized) return mediaCacheKey(owner, ref)
  throw new ServiceError('ERR_IMAGE_REF', 'Image reference is incomplete or size is invalid')
}

function isFileRef({ sha256, ck, nonce, size }: MediaFrameRef): boolean {
  const isNamed = /^[0-9a-f]{64}$/i.test(sha256) && ck !== '' && nonce !== ''
  return isNamed && Number.isSafeInteger(size) && size >= 0
}

/**
 * What a file is known by: its reference alone, where it has one. So it has the same name for its
 * receiver as for its sender.
 */
export const fileValue = (value: MediaValue): MediaValue =>
  isItem(value) && value.ref ? value.ref : value

export function fileCacheKey(owner: string, value: MediaValue): string {
  const source = fileSource(value)
  const isSound =
    source.kind === 'single'
      ? isFileRef(source.ref)
      : source.kind === 'file-chunks' && validFileChunks(source.chunks)
  if (isSound) return mediaCacheKey(owner, fileValue(value))
  throw new ServiceError('ERR_FILE_REF', 'File reference is incomplete')
}
