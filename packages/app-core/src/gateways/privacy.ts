import { asList, asNumber, asRecord } from '../lib/index.ts'
import { ownStore } from './own-store.ts'
import { canonical, did16, didFromB64, didToB64, proof, type StorePorts } from './store/index.ts'

export type PrivacyScope = 'anyone' | 'contacts' | 'allowlist'

/** Who may reach and see the account. Stores and relays hold the others to it. */
export interface PrivacyPrefs {
  readonly whoCanMsg: PrivacyScope
  readonly whoCanSee: PrivacyScope
  readonly whoCanCall: PrivacyScope
  readonly msgAllowlist: readonly string[]
  readonly seeAllowlist: readonly string[]
  readonly callAllowlist: readonly string[]
  readonly hideReadReceipt: boolean
  readonly version: number
}

/** For a new account. They hold for others only once they are written. */
export const DEFAULT_PRIVACY_PREFS: PrivacyPrefs = {
  whoCanMsg: 'anyone',
  whoCanSee: 'contacts',
  whoCanCall: 'anyone',
  msgAllowlist: [],
  seeAllowlist: [],
  callAllowlist: [],
  hideReadReceipt: false,
  version: 0,
}

const putBytes = (owner: string, version: number) =>
  canonical('kestro:privacy-put:v1', did16(owner), version)

const getBytes = (owner: string, now: number) =>
  canonical('kestro:privacy-get:v1', did16(owner), now)

const wireName = (scope: PrivacyScope) => `PRIVACY_SCOPE_${scope.toUpperCase()}`

/** A scope that was never set means contacts only; the stores read it so too. */
const toScope = (value: unknown): PrivacyScope =>
  (['anyone', 'allowlist'] as const).find((scope) => wireName(scope) === value) ?? 'contacts'

const toDids = (value: unknown) => asList(value).map(didFromB64)

function toPrefs(value: unknown): PrivacyPrefs {
  const prefs = asRecord(value)
  return {
    whoCanMsg: toScope(prefs.whoCanMsg),
    whoCanSee: toScope(prefs.whoCanSee),
    whoCanCall: toScope(prefs.whoCanCall),
    msgAllowlist: toDids(prefs.msgAllowlist),
    seeAllowlist: toDids(prefs.seeAllowlist),
    callAllowlist: toDids(prefs.callAllowlist),
    hideReadReceipt: prefs.hideReadReceipt === true,
    version: asNumber(prefs.version),
  }
}

export type PrivacyGateway = ReturnType<typeof createPrivacyGateway>

export function createPrivacyGateway(store: StorePorts) {
  const own = ownStore(store)

  return {
    async putPrivacyPrefs(prefs: PrivacyPrefs): Promise<{ version: number }> {
      const { session, ownerDid, base } = await own()
      const { version } = await store.postStore('privacy.put', base, '/v1/privacy/put', {
        prefs: {
          ownerDid,
          whoCanMsg: wireName(prefs.whoCanMsg),
          whoCanSee: wireName(prefs.whoCanSee),
          whoCanCall: wireName(prefs.whoCanCall),
          msgAllowlist: prefs.msgAllowlist.map(didToB64),
          seeAllowlist: prefs.seeAllowlist.map(didToB64),
          callAllowlist: prefs.callAllowlist.map(didToB64),
          hideReadReceipt: prefs.hideReadReceipt,
          version: String(prefs.version),
        },
        ...proof(session, putBytes(session.did, prefs.version)),
      })
      return { version: asNumber(version) || prefs.version }
    },

    async getPrivacyPrefs(): Promise<{ found: boolean; prefs: PrivacyPrefs }> {
      const { session, ownerDid, base, prove } = await own()
      const reply = await store.postSignedRead('privacy.get', base, '/v1/privacy/get', () => ({
        ownerDid,
        ...prove((now) => getBytes(session.did, now)),
      }))
      if (reply.found === true && reply.prefs) return { found: true, prefs: toPrefs(reply.prefs) }
      return { found: false, prefs: structuredClone(DEFAULT_PRIVACY_PREFS) }
    },
  }
}
