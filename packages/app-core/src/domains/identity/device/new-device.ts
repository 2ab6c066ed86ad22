/*
 * Turns freshly made keys and the account's signatures into two matching records. Key pairs become
 * hex once, for the session, and the bundle converts those same values to base64, so both describe
 * the same keys. Only public halves, signatures and descriptive fields enter the bundle. Nothing
 * is stored or sent here.
 */
import type { DeviceCert, DeviceKeys, Grant, KeyPair } from '@quorl/crypto-app-sdk'
import { did16 } from '../../../gateways/index.ts'
import { bytesToB64, bytesToHex, hexToB64 } from '../../../lib/index.ts'
import type { DeviceBundle } from './device-bundle.ts'
import { type DeviceSession, toPair } from './device-session.ts'

/** How the installation presents itself to the account's other devices and to the store. */
export interface InstallationPorts {
  deviceLabel(): string
  deviceFormFactor(): string
  installTagB64(did: string): Promise<string>
}

/**
 * The caller must have `cert` and `grant` signed for these very keys and this `did`; nothing here
 * checks that they fit together.
 */
export interface VouchedDevice {
  readonly did: string
  readonly keys: DeviceKeys
  readonly signer: KeyPair
  /** The account's word for the device and for its signer. */
  readonly cert: DeviceCert
  readonly grant: Grant
}

export interface NewDevice {
  readonly bundle: DeviceBundle
  readonly session: DeviceSession
}

/** One device twice: with its secrets, to be kept here, and without them, for the store. */
export async function describeDevice(
  { did, keys, signer, cert, grant }: VouchedDevice,
  ports: InstallationPorts,
): Promise<NewDevice> {
  const { deviceId, ik, spk, spkSig, opks } = keys
  // The names on the left follow the order of the array. Swapping two of them would still compile
  // and would file keys under the wrong role.
  const [signerPair, identity, prekey] = [signer, ik, spk].map(toPair)
  const signature = bytesToHex(spkSig)
  const session: DeviceSession = {
    did,
    deviceId,
    signerSk: signerPair.sk,
    signerPub: signerPair.pub,
    ikSk: identity.sk,
    ikPub: identity.pub,
    spkSk: prekey.sk,
    spkPub: prekey.pub,
    spkSig: signature,
    opks: opks.map(toPair),
    grant: { signerPub: grant.signerPub, did: grant.did, sigAcctIK: grant.sigAcctIK },
  }
  // Prekey ids start at 1: the signed prekey gets 1, and the one-time prekeys get 1, 2, 3 in the
  // order of `session.opks`.
  const bundle: DeviceBundle = {
    deviceId: hexToB64(deviceId),
    deviceIkPub: hexToB64(identity.pub),
    signedPrekey: { id: 1, pub: hexToB64(prekey.pub), sig: hexToB64(signature) },
    oneTimePrekeys: session.opks.map(({ pub }, index) => ({ id: index + 1, pub: hexToB64(pub) })),
    signerPub: hexToB64(signerPair.pub),
    devicecert: {
      deviceIkPub: hexToB64(cert.ikPub),
      deviceId: hexToB64(cert.deviceId),
      did: bytesToB64(did16(cert.did)),
      sigAcctIk: hexToB64(cert.sigAcctIK),
    },
    deviceLabel: ports.deviceLabel(),
    formFactor: ports.deviceFormFactor(),
    installTag: await ports.installTagB64(did),
  }
  return { bundle, session }
}
