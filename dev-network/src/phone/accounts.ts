/*
 * Makes an account with one device out of fresh keys and enters it in the shared state twice: as
 * the services see it, with public keys and signatures, and as the phone holds it, with the secret
 * keys. A login, if given, also determines the account's name and leaves a backup of its key.
 */
import {
  generateAccountIk,
  generateDeviceKeys,
  generateSignerKey,
  randomBytes,
} from '@quorl/crypto-app-sdk'
import { base64, didBytes, didText, fromHex, hex } from '../lib/bytes.ts'
import { createAccountState, type Device, type PhoneAccount, type State } from '../state.ts'
import type { Login } from '../store/gates.ts'
import { certificateFor, grantFor } from './endorsement.ts'
import { backUp, nameAccount, type Protection } from './logins.ts'

function publishedDevice({ did, ik, signer, device }: PhoneAccount, now: number): Device {
  // The certificate signs the hex forms of id and key, while the bundle carries the same bytes in
  // base64. A check of the signature has to go back to the hex text.
  const cert = certificateFor({ did, ik }, device.deviceId, hex(device.ik.publicKey))
  const deviceId = base64(fromHex(device.deviceId))
  const deviceIkPub = base64(device.ik.publicKey)
  return {
    bundle: {
      deviceId,
      deviceIkPub,
      signedPrekey: { id: 1, pub: base64(device.spk.publicKey), sig: base64(device.spkSig) },
      signerPub: base64(signer.publicKey),
      devicecert: {
        deviceId,
        deviceIkPub,
        did: base64(didBytes(did)),
        sigAcctIk: base64(fromHex(cert.sigAcctIK)),
      },
      deviceLabel: 'Scripted phone',
    },
    oneTimePrekeys: device.opks.map(({ publicKey }, index) => ({
      id: index + 1,
      pub: base64(publicKey),
    })),
    signerPub: hex(signer.publicKey),
    revoked: false,
    lastActive: now,
  }
}

/**
 * No service creates accounts, so the phone writes one straight into the network's state. Its
 * privacy record lets anybody write to it.
 */
export function createPhoneAccount(
  state: State,
  now: number,
  login?: Login,
  protection: Protection = {},
): PhoneAccount {
  // The salt that went into the name must be the one that `backUp` seals, or the login would later
  // lead to another name. Without a login the name is 16 random bytes and no backup is made.
  const { did, salt } = login ? nameAccount(login) : { did: didText(randomBytes(16)), salt: '' }
  const ik = generateAccountIk()
  if (login) backUp(state, login, { ik, did, salt }, protection)
  const signer = generateSignerKey()
  const grant = grantFor({ did, ik }, hex(signer.publicKey))
  const phone = { did, login, ik, signer, grant, device: generateDeviceKeys() }

  const account = createAccountState(ik.publicKey)
  account.devices.set(phone.device.deviceId, publishedDevice(phone, now))
  account.privacy = {
    ownerDid: base64(didBytes(did)),
    whoCanMsg: 'PRIVACY_SCOPE_ANYONE',
    whoCanSee: 'PRIVACY_SCOPE_CONTACTS',
    whoCanCall: 'PRIVACY_SCOPE_ANYONE',
    version: '1',
  }
  // Both entries go by the same DID, so the phone's secrets can be found for an account that the
  // services know.
  state.accounts.set(did, account)
  state.phones.set(did, phone)
  return phone
}
