import {
  createPairAuthorization,
  createPairSessionManager,
  type PairAuthorizationPorts,
  type PairChannelMessage,
  type PairedDevice,
  PairReceiver,
  type PairTransport,
} from '@quorl/app-core/domains/identity/pair'

interface PairingPorts extends PairAuthorizationPorts {
  transport(): Promise<PairTransport & { onRealtimeRecovered(listener: () => void): () => void }>
  serverTimeNow(): number
}

/** Shows a code, and becomes a device of the account that answers it. */
export async function pair(
  ports: PairingPorts,
  scan: (qr: string) => unknown,
): Promise<PairedDevice> {
  const sessions = createPairSessionManager(ports.deviceLabel)
  const { offer, qr } = sessions.createPairSession(ports.serverTimeNow())
  const pending = sessions.getPendingPair()
  if (!pending) throw new Error('no offer is pending')

  const receiver = new PairReceiver({
    sharedTransport: ports.transport,
    temporaryTransport() {
      throw new Error('there is one transport for all')
    },
  })
  await receiver.open()
  try {
    const { promise, resolve } = Promise.withResolvers<PairChannelMessage>()
    const subscribed = Promise.withResolvers<void>()
    const forget = (await ports.transport()).onRealtimeRecovered(subscribed.resolve)
    receiver.listen(offer.channelId, resolve)
    await subscribed.promise // people take longer to scan a code than this
    forget()
    await scan(qr)
    return await createPairAuthorization(ports).acceptPairGrant(offer, await promise, pending)
  } finally {
    await receiver.close()
  }
}
