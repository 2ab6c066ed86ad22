import type { ServiceNetwork } from '@quorl/dev-network'
import { asRecord, hasCode, type JsonRecord } from '../../lib/index.ts'
import type { StorePorts } from '../store/index.ts'
import { changesOf } from './changes.ts'

/** Follows what goes to the stores of the network. */
export function watchRequests(net: ServiceNetwork) {
  let last: { path: string; body: JsonRecord; send(body: JsonRecord): Promise<unknown> }
  let before = net.state

  return {
    over(store: StorePorts): StorePorts {
      const see = (base: string, path: string, body: JsonRecord) => {
        const sent = asRecord(JSON.parse(JSON.stringify(body)))
        before = structuredClone(net.state)
        last = { path, body: sent, send: (changed) => store.postProto(base, path, changed) }
        return body
      }
      return {
        ...store,
        postStore: (tag, base, path, body, options) =>
          store.postStore(tag, base, path, see(base, path, body), options),
        postSignedRead: (tag, base, path, build) =>
          store.postSignedRead(tag, base, path, () => see(base, path, build())),
      }
    },

    /** The values in the last request that somebody could have changed on its way unnoticed. */
    async unprotected(): Promise<{ path: string; open: string }> {
      const { path, body, send } = last
      const after = { ...net.state }
      const open: string[] = []
      for (const [place, changed] of Object.entries(changesOf(body))) {
        Object.assign(net.state, structuredClone(before))
        const noticed = hasCode(
          await send(changed).catch((error) => error),
          'ERR_GRANT_INVALID',
          'ERR_SIGNATURE_INVALID',
          'ERR_GROUP_NOT_FOUND',
          'ERR_BAD_REQUEST',
        )
        if (!noticed) open.push(place.replace(/.*\./, ''))
      }
      Object.assign(net.state, after)
      return { path, open: open.join(' ') }
    },
  }
}
