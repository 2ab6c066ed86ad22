import type { SignClient } from '@walletconnect/sign-client'

/** What is asked of a WalletConnect client. */
export interface WalletClient {
  connect(proposal: {
    requiredNamespaces: WalletNamespaces
    optionalNamespaces?: WalletNamespaces
  }): Promise<{ uri?: string; approval: () => Promise<ApprovedSession> }>
  request(request: {
    topic: string
    chainId: string
    request: { method: string; params: unknown }
  }): Promise<unknown>
  disconnect(end: { topic: string; reason: { code: number; message: string } }): Promise<void>
}

type WalletNamespaces = Record<string, { methods: string[]; chains: string[]; events: string[] }>

export interface ApprovedSession {
  readonly topic: string
  readonly namespaces: Readonly<Record<string, { accounts: string[]; chains?: string[] }>>
  readonly peer?: { readonly metadata?: { readonly name?: string } }
}

export interface WalletMetadata {
  readonly name: string
  readonly description: string
  readonly url: string
  readonly icons: string[]
}

export interface WalletClientSettings {
  readonly projectId: string
  readonly metadata: WalletMetadata
  readonly storage: ReturnType<typeof memoryStorage>
  readonly logger: 'silent'
  readonly telemetryEnabled: false
}

export type WalletClientFactory = (settings: WalletClientSettings) => Promise<WalletClient>

/** Nothing of a connection outlives the program. */
export function memoryStorage() {
  const items = new Map<string, unknown>()
  return {
    getKeys: async () => [...items.keys()],
    getEntries: async <T>() => [...items] as [string, T][],
    getItem: async <T>(key: string) => items.get(key) as T | undefined,
    setItem: async <T>(key: string, value: T) => void items.set(key, value),
    removeItem: async (key: string) => void items.delete(key),
  }
}

/**
 * Its relay connection opens once at a time. By itself the library begins another attempt inside
 * each that fails, without a pause, and without a relay that fills the memory within minutes.
 */
export async function startSignClient(settings: Parameters<typeof SignClient.init>[0]) {
  const library = await import('@walletconnect/sign-client')
  const client = await library.SignClient.init(settings)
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

/** Heavy, and chooses its WebSocket when it loads: so it is loaded with the first wallet login. */
export async function loadSignClient(): Promise<WalletClientFactory> {
  await import('@walletconnect/sign-client')
  return startSignClient
}
