/*
 * Creates the keys of an account's first device on this installation and has the account's
 * identity key sign for them. Nothing is stored or published here: the caller gets the bundle for
 * the store and the session to keep. Once it knows whether the publish succeeded, it passes that
 * on to `revokeSupersededDevice`, which revokes the earlier signer.
 */
import {
  generateDeviceKeys,
  generateSignerKey,
  type KeyPair,
  signDeviceCert,
  signGrant,
  signPayload,
} from '@quorl/crypto-app-sdk'
import { type AccountGateway, did16, revokeDeviceBytes } from '../../../gateways/index.ts'
import { bytesToB64, bytesToHex, hexToB64, messageOf } from '../../../lib/index.ts'
import type { DeviceBundle } from './device-bundle.ts'
import type { DeviceSession } from './device-session.ts'
import { describeDevice, type InstallationPorts } from './new-device.ts'

export interface DeviceEnrollmentPorts
  extends InstallationPorts,
    Pick<AccountGateway, 'storeRevokeDevice'> {
  serverTimeNow(): number
}

export type DeviceEnrollment = ReturnType<typeof createDeviceEnrollment>

/** Makes this installation a device of an account whose own key is at hand for a moment. */
export function createDeviceEnrollment(ports: DeviceEnrollmentPorts) {
  async function revokeDeviceWithIk(ik: KeyPair, did: string, signerPub: string): Promise<void> {
    // One reading of the clock goes into both the signed bytes and the request. With two readings
    // the signature could cover another time than the one sent.
    const now = ports.serverTimeNow()
    await ports.storeRevokeDevice(did, {
      did: bytesToB64(did16(did)),
      signerPub: hexToB64(signerPub),
      timestamp: String(now),
      sigAcctIk: bytesToB64(signPayload(ik, revokeDeviceBytes(did, signerPub, now))),
    })
  }

  return {
    async buildFirstDevice(
      ik: KeyPair,
      did: string,
    ): Promise<{ firstDevice: DeviceBundle; session: DeviceSession }> {
      const keys = generateDeviceKeys()
      const signer = generateSignerKey()
      const cert = signDeviceCert(ik, keys, did)
      // The certificate covers the device's keys and the grant covers the signer, which is a key
      // pair of its own.
      const grant = signGrant(ik, bytesToHex(signer.publicKey), did)
      const { bundle, session } = await describeDevice({ did, keys, signer, cert, grant }, ports)
      return { firstDevice: bundle, session }
    },

    revokeDeviceWithIk,

    /** The device that this installation was before. It stays while the new one is not registered. */
    async revokeSupersededDevice(
      ik: KeyPair,
      did: string,
      oldSignerPub: string | undefined,
      published: boolean,
    ): Promise<void> {
      if (!published) {
        console.warn('[zklogin] 新设备登记未成功 → **不吊销**旧设备(否则本账号将无任何活跃设备)')
        return
      }
      // Without an earlier signer there is nothing to revoke.
      if (!oldSignerPub) return
      try {
        await revokeDeviceWithIk(ik, did, oldSignerPub)
        console.log('[zklogin] 已吊销本机上一台设备(signer', oldSignerPub.slice(0, 8), '…)')
      } catch (error) {
        // A failed revocation is only logged, so the login goes on and the caller does not learn
        // of it.
        console.warn('[zklogin] 吊销旧设备失败(不阻断,LRU 会兜底淘汰):', messageOf(error))
      }
    },
  }
}
