/*
 * Carries single pieces between plain and sealed form, for uploads and downloads. On the way out a
 * piece is read, sealed and staged as a file of its own; on the way back that file is read, opened
 * and appended to the output. Lengths are checked at each handover, so a short read or a lost
 * write ends the transfer. The work is synchronous, and each step runs inside `trace.measure`.
 */
import { openMedia, sealMedia } from '@quorl/crypto-app-sdk'
import { ServiceError } from '../../../gateways/index.ts'
import { b64ToBytes, bytesToB64, type MediaTransferPerf } from '../../../lib/index.ts'
import { type MediaFrameRef, SEAL_BYTES } from '../frames/index.ts'
import type { TransferFile, TransferInput, TransferIo, TransferOutput } from './transfer-io.ts'

export interface SealedPiece {
  readonly file: TransferFile
  readonly ref: MediaFrameRef
}

/** Seals bytes under a key of their own. The reference is what others open them with. */
export function sealForFrame(bytes: Uint8Array): { ciphertext: Uint8Array; ref: MediaFrameRef } {
  const { ciphertext, ref } = sealMedia(bytes)
  const { ck, nonce, sha256, size } = ref
  // Key and nonce become base64 text here, and `openFromFrame` turns them back into bytes; both
  // sides must change together.
  return { ciphertext, ref: { ck: bytesToB64(ck), nonce: bytesToB64(nonce), sha256, size } }
}

export const openFromFrame = (ciphertext: Uint8Array, ref: MediaFrameRef): Uint8Array =>
  openMedia(ciphertext, { ...ref, ck: b64ToBytes(ref.ck), nonce: b64ToBytes(ref.nonce) })

const wrongSize = (message: string) => new ServiceError('ERR_VIDEO_SIZE', message)

/** Reads the next piece of a file. No more than one is in memory. */
export function sealTransferChunk(
  io: TransferIo,
  input: TransferInput,
  size: number,
  trace: MediaTransferPerf,
  index: number,
): SealedPiece {
  const plain = trace.measure('read_plain_chunk', size, index, () => input.readBytes(size))
  // Checked before sealing: a reference made from a short read would describe the wrong bytes.
  if (plain.length !== size) throw wrongSize('video 源文件读取不完整')
  const seal = () => sealForFrame(plain)
  const { ciphertext, ref } = trace.measure('seal_media_chunk', size, index, seal)
  const write = () => io.stageTransferBytes(ciphertext)
  // The file on the disk is the sealed form, so this step is measured by the ciphertext's length,
  // not by `size`.
  return { file: trace.measure('write_cipher_chunk', ciphertext.length, index, write), ref }
}

/** Opens a piece behind those that are there. */
export function appendTransferChunk(
  io: TransferIo,
  { file, ref }: SealedPiece,
  output: TransferOutput,
  written: number,
  trace: MediaTransferPerf,
  index: number,
): void {
  // `ref.size` counts plain bytes and the seal adds 16: a piece of 8,388,608 bytes is a file of
  // 8,388,624.
  const length = ref.size + SEAL_BYTES
  const read = () => io.readTransferBytes(file, length)
  const ciphertext = trace.measure('read_cipher_chunk', length, index, read)
  const plain = trace.measure('open_media_chunk', ref.size, index, () =>
    openFromFrame(ciphertext, ref),
  )
  if (plain.length !== ref.size) throw wrongSize('video 解密大小与清单不符')
  trace.measure('write_plain_chunk', ref.size, index, () => {
    const mismatch = 'video merged size does not match expected bytes'
    // Before the append, the output must hold just the `written` bytes of the earlier pieces: 16
    // MiB when the third piece follows two of 8 MiB. The caller has to move `written` on, as
    // nothing is returned here.
    io.assertTransferFile(output.file, written, 'write_plain_chunk', mismatch)
    output.append(plain)
  })
}
