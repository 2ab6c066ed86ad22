import { SignClient } from '@walletconnect/sign-client'

type Client = Awaited<ReturnType<typeof SignClient.init>>

/** The wallets' library, without what it does more often than it should or leaves behind. */
export async function startSignClient(settings: Parameters<typeof SignClient.init>[0]) {
  const client = await SignClient.init(settings)
  connectOnce(client)
  endOnce(client)
  return client
}

/**
 * The relay connection opens once at a time. By itself the library begins another attempt inside
 * each that fails, without a pause, and without a relay that fills the memory within minutes.
 */
function connectOnce({ core }: Client): void {
  const relayer = core.relayer as unknown as Relayer
  const connect = relayer.connect.bind(relayer)
  relayer.connect = (relayUrl) => {
    const attempt = connect(relayUrl).finally(() => {
      if (relayer.connectPromise === attempt) relayer.connectPromise = undefined
    })
    relayer.connectPromise = attempt
    return attempt
  }
}

/** What is over would fail once more in the library, where nobody hears it. */
function endOnce(client: Client): void {
  const engine = client.engine as unknown as Engine
  const { onSessionDeleteRequest } = engine
  // The wallet's goodbye may be read twice, or come when the session has ended here too.
  engine.onSessionDeleteRequest = async (topic, request) => {
    if (client.session.keys.includes(topic)) await onSessionDeleteRequest(topic, request)
  }

  const disconnect = client.disconnect.bind(client)
  client.disconnect = async (end) => {
    // Given up before a wallet came: the library would wait until the code expires, and fail then.
    for (const { id, pairingTopic } of client.proposal.getAll()) {
      if (pairingTopic === end.topic) client.events.emit('proposal_expire', { id })
    }
    await disconnect(end)
  }
}

/** What the library keeps private. Whoever finds a `connectPromise` waits for it. */
interface Relayer {
  connect(relayUrl?: string): Promise<void>
  connectPromise?: Promise<void>
}

interface Engine {
  onSessionDeleteRequest(topic: string, request: unknown): Promise<void>
}
