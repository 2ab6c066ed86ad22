/*
 * Sends two pieces through a far port to an echo server and shortens the distance between them, to
 * check both delay and order.
 */
import { type AddressInfo, connect, createServer } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, it, onTestFinished } from 'vitest'
import { openFarPort } from './far-port.ts'

it('takes its time there and back, and keeps the order while the way gets shorter', async () => {
  const echo = createServer((socket) => socket.pipe(socket)).listen(0, '127.0.0.1')
  onTestFinished(() => void echo.close())
  await new Promise((done) => echo.once('listening', done))
  const distance = { ms: 200 }
  const far = await openFarPort((echo.address() as AddressInfo).port, distance)
  onTestFinished(far.close)

  const start = performance.now()
  const client = connect(far.port, '127.0.0.1')
  const answer = text(client)
  const first = new Promise((done) => client.once('data', done))
  client.write('far ')
  await new Promise((done) => setTimeout(done, 50)) // it is on its way
  // The second piece now has no delay of its own, yet must wait behind the first.
  distance.ms = 0
  client.end('and near')
  await first
  // Only the way there cost 100 ms; the echo returned at distance 0.
  expect(performance.now() - start).toBeGreaterThan(99)
  expect(await answer).toBe('far and near')
})
