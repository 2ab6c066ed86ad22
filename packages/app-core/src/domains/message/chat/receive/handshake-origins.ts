import { type DeviceCert, verifyDeviceCert } from '@quorl/crypto-app-sdk'
import {
  type AccountGateway,
  deviceCertOf,
  type PrekeyGateway,
} from '../../../../gateways/index.ts'
import { b64ToHex, bytesToHex, messageOf, singleFlight } from '../../../../lib/index.ts'
import { bytesToDid, findWrapHello, hasWrapForDevice, initFromHello } from '../wire/index.ts'
import type { ParsedMessage } from './parsed-message.ts'

export interface OriginPorts
  extends Pick<AccountGateway, 'storeListDevices'>,
    Pick<PrekeyGateway, 'getPrekeyBundle'> {}

export type HandshakeOrigin =
  /** The account has certified this identity key for this device. */
  | 'certified'
  /** It belongs to the account no more, and no certificate is left by which anybody could tell. */
  | 'departed'
  /** It uses the name or the signature of one of the account's devices, without that one's key. */
  | 'forged'
  /** The store has not said yet. */
  | 'unknown'

/** What a store says of an account's devices. The certificates are checked when they are used. */
interface Devices {
  readonly certs: readonly DeviceCert[]
  /** With the revoked ones. Both names are in hex. */
  readonly listed: readonly {
    readonly id: string
    readonly signer: string
    readonly revoked: boolean
  }[]
}

/** A message's own first words stand in its wrap. Those of the whole message may be for another device. */
export const helloFor = ({ bundle, helloParams }: ParsedMessage, deviceId: string) =>
  hasWrapForDevice(bundle, deviceId) ? findWrapHello(bundle, deviceId) : helloParams

/**
 * A sender signs the body alone, and whoever has received it can wrap it anew under a handshake of
 * their own. Only the device's certificate tells whose handshake it is. Without that check the
 * impostor's session would take the device's place, and the next texts would be sealed for it.
 */
export function createHandshakeOrigins(ports: OriginPorts, ownDeviceId: string) {
  const accounts = new Map<string, Devices>()
  /** Their last read has failed: what was read before knows nothing of a device that came since. */
  const outdated = new Set<string>()

  async function read(did: string): Promise<Devices> {
    const roster = await ports.storeListDevices(did)
    const certs = roster.filter(({ devicecert }) => devicecert).map(deviceCertOf)
    // A roster need not carry certificates. The prekeys do, but asking for them uses some up.
    if (roster.some(({ devicecert, revoked }) => !devicecert && !revoked)) {
      certs.push(...(await ports.getPrekeyBundle(did)).devices.map(({ cert }) => cert))
    }
    return {
      certs,
      listed: roster.map(({ deviceId, signerPub, revoked }) => ({
        id: b64ToHex(deviceId),
        signer: b64ToHex(signerPub),
        revoked,
      })),
    }
  }

  const load = singleFlight(async (did: string): Promise<void> => {
    try {
      accounts.set(did, await read(did))
      outdated.delete(did)
    } catch (error) {
      outdated.add(did)
      console.warn('[handshake] devices not read:', messageOf(error))
    }
  })

  function certFor(message: ParsedMessage): DeviceCert | undefined {
    const did = bytesToDid(message.sender)
    const deviceId = bytesToHex(message.deviceId)
    const { ikPub } = initFromHello(helloFor(message, ownDeviceId) ?? {})
    return accounts
      .get(did)
      ?.certs.find((cert) => cert.did === did && cert.deviceId === deviceId && cert.ikPub === ikPub)
  }

  return {
    /** Reads what these messages need. Never fails; nobody does this under the session lock. */
    async warmHandshakeOrigins(messages: readonly ParsedMessage[]): Promise<void> {
      const open = messages.filter((message) => helloFor(message, ownDeviceId) && !certFor(message))
      const senders = new Set(open.map(({ sender }) => bytesToDid(sender)))
      await Promise.all([...senders].map(load))
    },

    handshakeOrigin(message: ParsedMessage, signerPub: string, accountIk: string): HandshakeOrigin {
      const cert = certFor(message)
      if (cert && verifyDeviceCert(cert, accountIk)) return 'certified'
      const did = bytesToDid(message.sender)
      const devices = accounts.get(did)
      if (!devices || outdated.has(did)) return 'unknown'
      const deviceId = bytesToHex(message.deviceId)
      const named = devices.listed.find(
        ({ id, signer, revoked }) => id === deviceId && (!revoked || signer === signerPub),
      )
      if (!named) {
        // Whoever has a text of a listed device can pass it on, under any name but the device's own.
        return devices.listed.some(({ signer }) => signer === signerPub) ? 'forged' : 'departed'
      }
      if (devices.certs.some((other) => other.deviceId === deviceId)) return 'forged'
      return named.revoked ? 'departed' : 'unknown'
    },
  }
}
