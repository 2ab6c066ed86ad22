import type { ServicesConfig } from './services.ts'

/** The deployment that a build belongs to; whoever builds the program puts their hosts here. */
export const BUILT_IN_SERVICES: ServicesConfig = {
  relaySeedUrl: 'https://seed.quorl.example/relays',
  relayRestUrls: ['https://192.0.2.1', 'https://198.51.100.1', 'https://203.0.113.1'],
  relayPeer: '',
  proverBaseUrl: 'https://prover.quorl.example',
  nameBaseUrl: 'https://name.quorl.example',
  thresholdSrvName: '_threshold._tcp.quorl.example',
  thresholdNodes: [
    { baseUrl: 'https://threshold-1.quorl.example', shareIndex: 1 },
    { baseUrl: 'https://threshold-2.quorl.example', shareIndex: 2 },
    { baseUrl: 'https://threshold-3.quorl.example', shareIndex: 3 },
  ],
  thresholdMeta: { k: 2, n: 3 },
  networkEnv: 'mainnet',
  appleAvailable: true,
  storeSwarm0Url: '',
  storeSwarm1Url: '',
}

/** Public resolvers that answer over HTTPS in JSON, by which the threshold nodes are found. */
export const DNS_RESOLVERS: readonly string[] = [
  'https://cloudflare-dns.com/dns-query',
  'https://dns.google/resolve',
]
