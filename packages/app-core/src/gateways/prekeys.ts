import { type DeviceCert, type PreKeyBundle, verifyPreKeyBundle } from '@quorl/crypto-app-sdk'
import { asHex, asList, asRecord, canonicalDid, type JsonRecord } from '../lib/index.ts'
import { ServiceError } from './http/index.ts'
import { didFromB64, didToB64, type StorePorts } from './store/index.ts'

export interface PrekeyPorts extends StorePorts {
  /** Told of public keys only. */
  keyDiagnostic(event: string, value: { deviceId: string; spkPub: string; opks: string[] }): void
}

/** Of a device as a store describes it; still to be verified. */
export function deviceCertOf(device: JsonRecord): DeviceCert {
  const cert = asRecord(device.devicecert)
  return {
    deviceId: asHex(cert.deviceId || device.deviceId),
    ikPub: asHex(cert.deviceIkPub || device.deviceIkPub),
    did: didFromB64(cert.did),
    sigAcctIK: asHex(cert.sigAcctIk),
  }
}

/** What is missing in the bundle stands in its certificate, or the reverse. */
function toSdkBundle(value: unknown): PreKeyBundle {
  const device = asRecord(value)
  const cert = asRecord(device.devicecert)
  const spk = asRecord(device.signedPrekey)
  const opk = asHex(asRecord(device.oneTimePrekey).pub)
  return {
    deviceId: asHex(device.deviceId || cert.deviceId),
    ikPub: asHex(device.deviceIkPub || cert.deviceIkPub),
    spkPub: asHex(spk.pub),
    spkSig: asHex(spk.sig),
    opkPubs: opk ? [opk] : [],
    cert: deviceCertOf(device),
  }
}

export type PrekeyGateway = ReturnType<typeof createPrekeyGateway>

export function createPrekeyGateway(ports: PrekeyPorts) {
  const { postProto, resolveStoreForDid, accountKeyIn, keyDiagnostic } = ports

  async function read(peerDid: string) {
    try {
      const base = await resolveStoreForDid(peerDid)
      return await postProto(base, '/v1/users/prekey-bundle', { did: didToB64(peerDid) })
    } catch (error) {
      // A revoked peer must not be taken for the own account.
      if (error instanceof ServiceError) error.subjectDid ??= peerDid
      throw error
    }
  }

  return {
    /** With whom a session can be opened: the peer's devices that its account vouches for. */
    async getPrekeyBundle(
      peerDid: string,
    ): Promise<{ accountIkPub: string; devices: PreKeyBundle[] }> {
      const reply = await read(peerDid)
      const accountIkPub = await accountKeyIn(peerDid, reply)
      const did = canonicalDid(peerDid)
      const bundles = asList(reply.devices).map(toSdkBundle)
      for (const { deviceId, spkPub, opkPubs } of bundles) {
        keyDiagnostic('store-bundle', { deviceId, spkPub, opks: [...opkPubs] })
      }
      const devices = bundles.filter((bundle) => {
        const proven = verifyPreKeyBundle(bundle, accountIkPub, did)
        if (!proven) console.warn('[prekeys] device_refused', bundle.deviceId.slice(0, 8))
        return proven
      })
      return { accountIkPub, devices }
    },
  }
}
