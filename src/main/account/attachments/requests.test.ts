import { once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { Readable } from 'node:stream'
import { expect, it, onTestFinished, vi } from 'vitest'
import { put } from './requests.ts'

it('gives up an upload of which nothing gets through any more', async () => {
  const sockets: Socket[] = []
  const server = createServer({ pauseOnConnect: true }, (socket) => sockets.push(socket))
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => {
    for (const socket of sockets) socket.destroy()
    server.close()
  })
  const { port } = server.address() as AddressInfo
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())

  const bytes = new Uint8Array(32 * 1024 * 1024)
  const { promise: isMoving, resolve } = Promise.withResolvers<number>()
  const watch = { onBytes: resolve, signal: new AbortController().signal }
  const upload = put(`http://127.0.0.1:${port}/`, Readable.from([bytes]), bytes.length, watch)
  const givenUp = expect(upload).rejects.toMatchObject({ code: 'ERR_NETWORK' })
  await isMoving
  await vi.advanceTimersByTimeAsync(5 * 60_000)
  await givenUp
})
