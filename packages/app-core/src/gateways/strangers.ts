/*
 * Fetches, by a signed read, the DIDs that the account's store lists for it. The session is
 * required first, because its DID both picks the store and goes into the signed bytes. Dropping
 * the cached swarm, resolving the store and posting the read are handed to withRouteSelfHeal as
 * separate steps, and the reply's base64 entries are turned back into DIDs.
 */
import { asList, didHex } from '../lib/index.ts'
import { type SwarmLookup, withRouteSelfHeal } from './routing/index.ts'
import { canonical, did16, didFromB64, didToB64, proofAt, type StorePorts } from './store/index.ts'

export interface StrangerPorts extends StorePorts, Pick<SwarmLookup, 'invalidateSwarmCache'> {
  /** Both measure a phase of the synchronisation that begins with this list. */
  timed<T>(phase: string, step: () => Promise<T>): Promise<T>
  timedSync<T>(phase: string, step: () => T): T
}

const listBytes = (did: string, now: number) =>
  canonical('kestro:relations-stranger:v1', did16(did), now)

export type StrangerGateway = ReturnType<typeof createStrangerGateway>

export function createStrangerGateway(ports: StrangerPorts) {
  const { invalidateSwarmCache, timed, timedSync, ...store } = ports

  return {
    /** Who exchanged messages with the signed-in account without being among its contacts. */
    async listStrangers(): Promise<string[]> {
      const session = await store.requireSession('listStrangers: 未登录(无设备会话)')
      const { did } = session
      // Handed on as a function, so that the time and the proof are made when the body is built,
      // not before the route is resolved.
      const build = () =>
        timedSync('strangersSign', () => ({
          did: didToB64(did),
          ...proofAt(session, store.serverTimeNow(), (now) => listBytes(did, now)),
        }))
      const path = '/v1/relations/stranger'
      const { strangerList } = await withRouteSelfHeal(
        () => invalidateSwarmCache('receiver', didHex(did)),
        () => timed('strangersResolve', () => store.resolveStoreForDid(did)),
        (base) =>
          timed('strangersPost', () =>
            store.postSignedRead('relations.stranger', base, path, build),
          ),
      )
      return asList(strangerList).map(didFromB64)
    },
  }
}
