/*
 * Checks the idle limit of a download with a fake clock and a host that never answers. The host
 * hands its watch to the test, which then plays the part of arriving bytes.
 */
import { afterEach, expect, it, vi } from 'vitest'
import {
  createTransferIo,
  type NativeTransfer,
  type RequestWatch,
  type TransferFile,
} from './transfer-io.ts'

afterEach(() => void vi.useRealTimers())

/** A host whose one download goes on until it is stopped. */
function hangingHost() {
  const removed: TransferFile[] = []
  const { promise: watched, resolve: begin } = Promise.withResolvers<RequestWatch>()
  const file: TransferFile = { uri: '0.bin', exists: true, size: 0 }
  const io = createTransferIo({
    removeTransferTemp: (file: TransferFile) => void removed.push(file),
    download: (_url: string, _file: TransferFile, _maxBytes: number, watch: RequestWatch) =>
      new Promise((_, fail) => {
        // Fails with the signal's own reason, as an aborted request would; nothing else ever
        // settles this download.
        watch.signal.addEventListener('abort', () => fail(watch.signal.reason))
        begin(watch)
      }),
  } as unknown as NativeTransfer)
  const workspace = { file: () => file, bytesOnDisk: () => 0, dispose: async () => {} }
  return { io, workspace, removed, watched, file }
}

it('gives a download up when nothing has arrived for half a minute', async () => {
  // Must come before the download starts, because that sets the first idle timer.
  vi.useFakeTimers()
  const { io, workspace, removed, watched, file } = hangingHost()
  const { signal } = new AbortController()
  const ended = vi.fn()
  const download = io.downloadTransferFile('https://a', 9, () => {}, workspace, signal)
  // Attached at once, so that the later rejection is handled as well as recorded.
  download.catch(ended)
  const { onBytes } = await watched

  await vi.advanceTimersByTimeAsync(29_000)
  onBytes(1)
  await vi.advanceTimersByTimeAsync(29_000)
  // The first byte, at 29 s, moved the deadline to 59 s. This call at 58 s reports the same total
  // and moves nothing, so one more second ends the download.
  onBytes(1) // no more than before
  expect(ended).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1_000)
  expect(ended).toHaveBeenCalledWith(expect.objectContaining({ code: 'ERR_TIMEOUT' }))
  expect(removed).toEqual([file])
})
