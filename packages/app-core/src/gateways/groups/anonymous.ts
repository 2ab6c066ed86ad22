import { anonSign, type GroupIdentity } from '@quorl/crypto-app-sdk'
import { bytesToB64 } from '../../lib/index.ts'
import type { StorePorts } from '../store/index.ts'

type BytesAt = (now: number) => Uint8Array

/** Signs with keys that one privacy group alone knows: nothing in a request names the account. */
export function anonymously({ serverTimeNow }: StorePorts) {
  const sign = ({ sign: { secretKey } }: GroupIdentity, bytesAt: BytesAt, now: number) =>
    bytesToB64(anonSign(secretKey, bytesAt(now)))

  return {
    asOwner(gk: GroupIdentity, bytesAt: BytesAt) {
      const now = serverTimeNow()
      return { sigOwnerAnon: sign(gk, bytesAt, now), timestamp: String(now) }
    },
    asMember(gk: GroupIdentity, bytesAt: BytesAt) {
      const now = serverTimeNow()
      return { anonSig: sign(gk, bytesAt, now), timestamp: String(now) }
    },
  }
}
