import { SignClient } from '@walletconnect/sign-client'

/**
 * Its relay connection opens once at a time. By itself the library begins another attempt inside
 * each that fails, without a pause, and without a relay that fills the memory within minutes.
 */
export async function startSignClient(settings: Parameters<typeof SignClient.init>[0]) {
  const client = await SignClient.init(settings)
  const relayer = client.core.relayer as unknown as Relayer
  const connect = relayer.connect.bind(relayer)
  relayer.connect = (relayUrl) => {
    const attempt = connect(relayUrl).finally(() => {
      if (relayer.connectPromise === attempt) relayer.connectPromise = undefined
    })
    relayer.connectPromise = attempt
    return attempt
  }
  return client
}

/** What the library keeps private. Whoever finds a `connectPromise` waits for it. */
interface Relayer {
  connect(relayUrl?: string): Promise<void>
  connectPromise?: Promise<void>
}
