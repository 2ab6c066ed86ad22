/*
 * Starts an HTTP server, or an HTTPS one when given a certificate, and returns the endpoint to
 * reach it by together with a way to stop it.
 */
import { createServer, type RequestListener } from 'node:http'
import { createServer as createTlsServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import type { Endpoint } from '../topology.ts'
import { type Certificate, ROUTABLE_LOOPBACK } from './certificate.ts'

export interface Listener {
  readonly endpoint: Endpoint
  close(): Promise<void>
}

/** Only this machine can reach it. With port 0 it takes a free one. */
export async function listen(
  port: number,
  onRequest: RequestListener,
  certificate?: Certificate,
): Promise<Listener> {
  const server = certificate ? createTlsServer(certificate, onRequest) : createServer(onRequest)
  await new Promise<void>((done, fail) => {
    // A port already in use is reported as an event, not thrown, and would leave this promise
    // pending without the handler.
    server.once('error', fail).listen(port, '127.0.0.1', done)
  })
  const { port: taken } = server.address() as AddressInfo
  return {
    endpoint: certificate
      ? { scheme: 'https', host: ROUTABLE_LOOPBACK, port: taken }
      : { scheme: 'http', host: '127.0.0.1', port: taken },
    async close() {
      // Closing a server waits for its open connections, and a stalled answer would hold it up
      // without end.
      server.closeAllConnections()
      await server[Symbol.asyncDispose]()
    },
  }
}
