import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { onTestFinished } from 'vitest'
import { activate, bytesToHex, deactivate } from '../../lib/index.ts'
import { createServiceClient } from '../service-client.ts'
import type { SigningSession } from '../store/index.ts'

export const sessionOf = ({ did, signer, grant, device }: PhoneAccount): SigningSession => ({
  did,
  deviceId: device.deviceId,
  signerSk: bytesToHex(signer.secretKey),
  signerPub: bytesToHex(signer.publicKey),
  grant,
})

/** What the program shares among its gateways, on this network, for an account of its own. */
export function signIn(net: ServiceNetwork, account = net.phone.createAccount()) {
  const session = sessionOf(account)
  const stored = new Map<string, unknown>()
  const services = createServiceClient({
    kv: {
      get: async (key) => stored.get(key),
      set: async (key, value) => void stored.set(key, value),
      remove: async (key) => void stored.delete(key),
    },
    restUrls: async () => net.services.relayRestUrls,
    bumpSync() {},
    loadDeviceSession: async () => session,
  })
  activate(net, { config: { proverBaseUrl: '', ...net.services }, log: { trace() {} } })
  onTestFinished(() => void deactivate(net))
  return { ...services, account, session, stored }
}
