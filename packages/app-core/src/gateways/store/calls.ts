import type { JsonRecord } from '../../lib/index.ts'
import { isClockRejection, type ServerClock } from '../clock.ts'
import { ServiceError } from '../http/index.ts'
import type { StorePorts } from './ports.ts'
import type { StoreTransport } from './transport.ts'

type StoreCalls = Pick<StorePorts, 'postStore' | 'postSignedRead'>

export function createStoreCalls(
  { postProto }: Pick<StoreTransport, 'postProto'>,
  { clockRejectedDespiteCalibration }: Pick<ServerClock, 'clockRejectedDespiteCalibration'>,
): StoreCalls {
  const postStore: StorePorts['postStore'] = async (tag, base, path, body, options) => {
    try {
      const reply = await postProto(base, path, body, options)
      console.log(`[store] ${tag} → 200`)
      return reply
    } catch (error) {
      const { status = 'ERR', code = String(error) } = error instanceof ServiceError ? error : {}
      console.warn(`[store] ${tag} → ${status} ${code}`)
      throw error
    }
  }

  return {
    postStore,

    async postSignedRead(tag, base, path, build): Promise<JsonRecord> {
      try {
        return await postStore(tag, base, path, build())
      } catch (error) {
        if (!isClockRejection(error) || clockRejectedDespiteCalibration()) throw error
      }
      // The refusal brought the service's time along, so the second request carries a better one.
      console.warn(`[store] ${tag} → 401 replay, re-signed and sent once more`)
      return postStore(tag, base, path, build())
    },
  }
}
