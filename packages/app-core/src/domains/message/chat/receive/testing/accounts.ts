/*
 * Keeps made-up accounts in memory and answers the lookups that sending and receiving make about
 * them: account key, device list and prekey bundle. The keys and signatures are real, so the
 * cryptography of the program runs unchanged. An account starts without devices; `addDevice` puts
 * them into the array that the lookups read, so they are visible from then on.
 */
import {
  buildPreKeyBundle,
  type DeviceKeys,
  generateAccountIk,
  generateDeviceKeys,
  generateSignerKey,
  type KeyPair,
  signDeviceCert,
  signGrant,
} from '@quorl/crypto-app-sdk'
import { bytesToHex, hexToB64 } from '../../../../../lib/index.ts'
import { type DeviceSession, describeDevice } from '../../../../identity/device/index.ts'

export interface Account {
  readonly did: string
  readonly ik: KeyPair
  readonly devices: { readonly keys: DeviceKeys; readonly session: DeviceSession }[]
}

export type Accounts = ReturnType<typeof createAccounts>

/** Accounts with the keys of their devices, as the store tells them. */
export function createAccounts() {
  const accounts = new Map<string, Account>()

  function accountOf(did: string): Account {
    const account = accounts.get(did)
    if (!account) throw new Error(`no account ${did}`)
    return account
  }

  return {
    /** The smaller of two accounts keeps its session when both start at once. */
    createAccount(digit: string): Account {
      // The digits are repeated to 32: `f` 32 times, `0a` 16 times. Their number must divide 32;
      // three digits would give only 30.
      const did = `did:vq:${digit.repeat(32 / digit.length)}`
      const account: Account = { did, ik: generateAccountIk(), devices: [] }
      accounts.set(did, account)
      return account
    },

    storeGetAccountIK: async (did: string) => ({
      accountIkPub: bytesToHex(accountOf(did).ik.publicKey),
      valid: true,
    }),
    storeListDevices: async (did: string) =>
      accountOf(did).devices.map(({ session: { deviceId, signerPub } }) => ({
        deviceId: hexToB64(deviceId),
        signerPub: hexToB64(signerPub),
        revoked: false,
      })),
    async getPrekeyBundle(did: string) {
      const { ik, devices } = accountOf(did)
      // Certificates are signed anew for each call, with the account key and for the account's own
      // id.
      return {
        accountIkPub: bytesToHex(ik.publicKey),
        devices: devices.map(({ keys }) => buildPreKeyBundle(keys, signDeviceCert(ik, keys, did))),
      }
    },
  }
}

/** An account may certify any id, also that of somebody else's device. */
export async function addDevice(
  { did, ik, devices }: Account,
  deviceId?: string,
): Promise<DeviceSession> {
  // Without a `deviceId` the spread adds nothing, and the generated id stays.
  const keys = { ...generateDeviceKeys(), ...(deviceId && { deviceId }) }
  const signer = generateSignerKey()
  const cert = signDeviceCert(ik, keys, did)
  const grant = signGrant(ik, bytesToHex(signer.publicKey), did)
  const { session } = await describeDevice(
    { did, keys, signer, cert, grant },
    { deviceLabel: () => '', deviceFormFactor: () => '', installTagB64: async () => '' },
  )
  // Listed only once the session is complete, so no lookup meets a half-made device.
  devices.push({ keys, session })
  return session
}
