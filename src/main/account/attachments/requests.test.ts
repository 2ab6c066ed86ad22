import { once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { Readable } from 'node:stream'
import { expect, it, onTestFinished } from 'vitest'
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
  const bytes = new Uint8Array(32 * 1024 * 1024)
  const watch = { onBytes() {}, signal: new AbortController().signal }
  const url = `http://127.0.0.1:${port}/`
  const upload = put(url, Readable.from([bytes]), bytes.length, watch, 200)
  await expect(upload).rejects.toMatchObject({ code: 'ERR_NETWORK' })
})
