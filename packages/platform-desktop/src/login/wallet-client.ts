/*
 * Describes the part of a WalletConnect client that the wallet login relies on, and supplies what
 * it takes to make one. `loadSignClient` returns a loader that swaps the global WebSocket, imports
 * the library, restores the global and yields a factory for clients. Importing these types and
 * functions does not load the library itself.
 */
import type { ProxyFor } from './wallet-relay-socket.ts'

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
  // Each call makes a map of its own, so clients share entries only when they are given the same
  // storage.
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
 * Loads the library, which is heavy, with the first wallet login. It chooses its WebSocket for good
 * while it loads: one that knows the system's proxies.
 */
export const loadSignClient = (proxyFor: ProxyFor) => async (): Promise<WalletClientFactory> => {
  const { createWalletRelaySocket } = await import('./wallet-relay-socket.ts')
  const usual = globalThis.WebSocket
  Object.assign(globalThis, { WebSocket: createWalletRelaySocket(proxyFor) })
  try {
    // Awaited inside the `try`, so the global is restored only after the library's modules have
    // run. A later call gets the cached module, whose choice of WebSocket is already made.
    const { startSignClient } = await import('./sign-client.ts')
    return startSignClient
  } finally {
    globalThis.WebSocket = usual
  }
}
