/*
 * Checks which recovery settings follow from a services file that names only some of them. Each
 * row gives such a file and the values expected, and one shared body reduces the profile to
 * comparable fields.
 */
import { BUILT_IN_SERVICES } from '@quorl/app-core/lib'
import { expect, it } from 'vitest'
import type { DesktopServices } from '../../../desktop/services/index.ts'
import { desktopRecoveryProfile } from './recovery-profile.ts'

const { relaySeedUrl, thresholdSrvName, thresholdNodes } = BUILT_IN_SERVICES
/**
 * A single node, so that its count cannot be mistaken for the three built-in ones.
 */
const nodes = [{ baseUrl: 'https://threshold.example', shareIndex: 1 }]
const own = { relaySeedUrl, thresholdSrvName: null }
const foreign = { relaySeedUrl: 'https://seed.example', thresholdSrvName: null }

it.each<[string, Partial<DesktopServices>, object]>([
  ['the build itself', BUILT_IN_SERVICES, { apple: true, chain: 1, nodes: 3, freshness: 360 }],
  ['its seed alone', own, { apple: true, chain: 1, nodes: 3, freshness: 360 }],
  [
    'its seed with other nodes',
    { ...own, thresholdNodes: nodes },
    { apple: true, chain: 1, nodes: 1 },
  ],
  [
    'its nodes by name',
    { ...foreign, thresholdSrvName },
    { apple: true, nodes: 3, freshness: 360 },
  ],
  ['a network of its own', foreign, { apple: false, chain: 11155111, nodes: 0 }],
  [
    'a network that says more',
    { ...foreign, appleAvailable: true, networkEnv: 'mainnet', thresholdNodes },
    { apple: true, chain: 1, nodes: 3 },
  ],
])('takes a file for what it names: %s', (_, file, expected) => {
  const profile = desktopRecoveryProfile(file as DesktopServices)
  const { wallet, appleAvailable: apple, oidcFreshnessSeconds: freshness } = profile
  const [chain] = wallet.optionalChains
  // Chains are written as namespace and number, so eip155:1 is compared as 1.
  const found = { apple, chain: Number(chain.split(':')[1]), nodes: profile.thresholdNodes.length }
  // A row without a freshness demands that there is none, since the default stays undefined. Other
  // fields that a row leaves out are not compared.
  expect({ ...found, freshness }).toMatchObject({ freshness: undefined, ...expected })
})
