/*
 * Wraps the transport's `postProto` in what the store gateways need: a log line for each outcome,
 * a session or an error, a check of the own account's key, and a second try for reads refused for
 * their time. `postSignedRead` goes through `postStore`, so both of its tries are logged.
 */
import { verifyGrant } from '@quorl/crypto-app-sdk'
import { asHex, didKey } from '../../lib/index.ts'
import { isClockRejection, type ServerClock } from '../clock.ts'
import { ServiceError } from '../http/index.ts'
import type { SigningSession, StorePorts } from './ports.ts'
import type { StoreTransport } from './transport.ts'

export interface StoreCallPorts
  extends Pick<StoreTransport, 'postProto'>,
    Pick<ServerClock, 'clockRejectedDespiteCalibration'> {
  loadDeviceSession(): Promise<SigningSession | null>
}

type StoreCalls = Pick<
  StorePorts,
  'requireSession' | 'accountKeyIn' | 'postStore' | 'postSignedRead'
>

export function createStoreCalls(ports: StoreCallPorts): StoreCalls {
  const postStore: StorePorts['postStore'] = async (tag, base, path, body, options) => {
    try {
      const reply = await ports.postProto(base, path, body, options)
      console.log(`[store] ${tag} → 200`)
      return reply
    } catch (error) {
      // An error without a status logs as ERR, for example `ERR ERR_NETWORK` when no answer came.
      const { status = 'ERR', code = String(error) } = error instanceof ServiceError ? error : {}
      console.warn(`[store] ${tag} → ${status} ${code}`)
      throw error
    }
  }

  return {
    async requireSession(otherwise = 'store:未登录(无设备会话),无法签名请求') {
      const session = await ports.loadDeviceSession()
      if (session) return session
      throw new Error(otherwise)
    },

    async accountKeyIn(did, reply) {
      const key = asHex(reply.accountIkPub)
      const session = key && (await ports.loadDeviceSession())
      // The session's grant can vouch only for its own account. For another DID, an empty key or
      // nobody signed in, the key goes back as it came.
      if (!session || didKey(session.did) !== didKey(did)) return key
      if (verifyGrant(session.grant, key)) return key
      console.warn("[store] refused a key that is not the own account's")
      return ''
    },

    postStore,

    async postSignedRead(tag, base, path, build) {
      try {
        // Without `await` here a rejection would leave the function past the catch below.
        return await postStore(tag, base, path, build())
      } catch (error) {
        if (!isClockRejection(error) || ports.clockRejectedDespiteCalibration()) throw error
      }
      // The refusal brought the store's time along, so the second request carries a better one.
      console.warn(`[store] ${tag} → 401 replay, re-signed and sent once more`)
      return postStore(tag, base, path, build())
    },
  }
}
