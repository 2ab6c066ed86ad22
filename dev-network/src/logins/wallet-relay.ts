/*
 * Plays a relay in memory between programs and wallets that speak JSON-RPC over WebSockets. A
 * request comes in through the connection's handler and `answer` turns its method into
 * subscriptions and publications by topic. Subscribers and undelivered messages are shared by the
 * connections, so one side may publish before the other has come.
 */
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'

interface Delivery {
  readonly topic: string
  readonly message: string
  readonly tag: number
  readonly publishedAt: number
}

type Params = Readonly<Record<string, string>> & { topics?: string[]; tag?: number }

/** Passes sealed messages between a program and a wallet, and keeps those that nobody awaits yet. */
export function createWalletRelay() {
  const subscribers = new Map<string, Set<WebSocket>>()
  // A message enters when nobody but its sender listens to the topic, and leaves with the first
  // socket that subscribes to it.
  const kept: Delivery[] = []
  let lastId = 0

  function send(socket: WebSocket, data: Delivery): void {
    const params = { id: data.topic, data }
    socket.send(
      JSON.stringify({ id: ++lastId, jsonrpc: '2.0', method: 'irn_subscription', params }),
    )
  }

  function publish(sender: WebSocket, topic = '', message = '', tag = 0): void {
    const delivery = { topic, message, tag, publishedAt: Date.now() }
    const others = [...(subscribers.get(topic) ?? [])].filter((socket) => socket !== sender)
    if (others.length === 0) kept.push(delivery)
    for (const socket of others) send(socket, delivery)
  }

  function subscribe(socket: WebSocket, topic = ''): string {
    subscribers.set(topic, (subscribers.get(topic) ?? new Set()).add(socket))
    // `filter` has made a copy, so taking entries out of `kept` inside the loop skips none.
    for (const delivery of kept.filter((one) => one.topic === topic)) {
      kept.splice(kept.indexOf(delivery), 1)
      send(socket, delivery)
    }
    return topic
  }

  function answer(socket: WebSocket, method: string, params: Params): unknown {
    const { pairingTopic, sessionTopic, topic, topics = [] } = params
    if (method === 'irn_subscribe') return subscribe(socket, topic)
    if (method === 'irn_batchSubscribe') return topics.map((each) => subscribe(socket, each))
    if (method === 'irn_publish') publish(socket, topic, params.message, params.tag)
    if (method === 'wc_proposeSession') {
      // Subscribing comes first: published before it, with nobody else there, the proposal would
      // be kept and then handed straight back to its sender.
      subscribe(socket, pairingTopic)
      publish(socket, pairingTopic, params.sessionProposal, 1100)
    }
    if (method === 'wc_approveSession') {
      subscribe(socket, sessionTopic)
      publish(socket, pairingTopic, params.sessionProposalResponse, 1101)
      publish(socket, sessionTopic, params.sessionSettlementRequest, 1102)
    }
    return true
  }

  const server = new WebSocketServer({ noServer: true })
  server.on('connection', (socket) => {
    socket.on('close', () => {
      // The topic stays, with a set that may now be empty; `publish` treats that like an unknown
      // topic and keeps the message.
      for (const sockets of subscribers.values()) sockets.delete(socket)
    })
    socket.on('message', (text) => {
      const { id, method, params } = JSON.parse(String(text))
      // Clients confirm deliveries with replies, which name no method and await no answer.
      if (!method) return
      const result = answer(socket, method, params)
      socket.send(JSON.stringify({ id, jsonrpc: '2.0', result }))
    })
  })

  return {
    /** For the `upgrade` event of a server. */
    upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
      // With `noServer` the `connection` event has to be emitted by hand; without it the socket
      // would get no handlers.
      server.handleUpgrade(request, socket, head, (opened) =>
        server.emit('connection', opened, request),
      )
    },
    close(): void {
      for (const socket of server.clients) socket.terminate()
    },
  }
}
