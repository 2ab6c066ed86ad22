/** Where the outside services are found; the keys are those of a services file. */
export interface ServicesConfig {
  relaySeedUrl: string
  relayRestUrls: readonly string[]
  /** A multiaddress, or empty where the relay is looked up. */
  relayPeer: string
  proverBaseUrl: string
  nameBaseUrl: string
  thresholdSrvName: string | null
  thresholdNodes: readonly { baseUrl: string; shareIndex: number }[]
  thresholdMeta: { k: number; n: number }
  networkEnv: string
  appleAvailable: boolean
  storeSwarm0Url: string
  storeSwarm1Url: string
}

/** What code of the core reads of it while an account's core is running. */
export type ConfigPort = Pick<
  ServicesConfig,
  'proverBaseUrl' | 'nameBaseUrl' | 'thresholdSrvName' | 'storeSwarm0Url' | 'storeSwarm1Url'
>
