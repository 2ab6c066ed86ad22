import { type AddressInfo, connect, createServer, type Socket } from 'node:net'

/** Between the clients and the network. It can change while they talk. */
export interface Distance {
  /** There and back, in milliseconds. */
  ms: number
}

/** Whatever one side does reaches the other half the distance later, and in the same order. */
function carry(from: Socket, to: Socket, distance: Distance): void {
  const underWay: (() => unknown)[] = []
  let lastArrival = 0

  function send(step: () => unknown): void {
    const now = performance.now()
    lastArrival = Math.max(lastArrival, now + distance.ms / 2)
    underWay.push(step)
    setTimeout(() => underWay.shift()?.(), lastArrival - now)
  }
  from.on('data', (bytes) => send(() => to.write(bytes)))
  from.on('end', () => send(() => to.end()))
  from.on('close', () => send(() => to.destroy()))
  from.on('error', () => {}) // the end follows
}

/** Another port for a service on this machine, by which it seems to be far away. */
export async function openFarPort(port: number, distance: Distance) {
  const sockets = new Set<Socket>()
  const server = createServer({ allowHalfOpen: true, noDelay: true }, (client) => {
    const service = connect({ port, host: '127.0.0.1', allowHalfOpen: true, noDelay: true })
    carry(client, service, distance)
    carry(service, client, distance)
    for (const socket of [client, service]) {
      sockets.add(socket)
      socket.on('close', () => sockets.delete(socket))
    }
  })
  await new Promise<void>((done, fail) => {
    server.once('error', fail).listen(0, '127.0.0.1', done)
  })

  return {
    port: (server.address() as AddressInfo).port,
    async close(): Promise<void> {
      for (const socket of sockets) socket.destroy()
      await server[Symbol.asyncDispose]()
    },
  }
}
