/*
 * Reads and writes the one settings record that an account's devices share, by signed calls to the
 * account's store. Both methods first ask `own` for the session, the store's base and a prover,
 * then sign canonical bytes made of the operation's tag, the 16 bytes of the DID, for a write the
 * version, and the time. What comes back passes through `toRecord`, so callers see typed fields
 * whatever the store sent.
 */
import { asNumber, asRecord, asText } from '../lib/index.ts'
import { ownStore } from './own-store.ts'
import { canonical, did16, type StorePorts } from './store/index.ts'

/** What all devices of an account share. A switch that the user never touched is absent. */
export interface AppSettingsRecord {
  /** The sealed settings in base64, or nothing. */
  readonly settingsEnc: string
  readonly notifyOn: boolean
  readonly notifyDm?: boolean
  readonly notifyGroup?: boolean
  readonly notifyCall?: boolean
  /** Whoever changes something raises it by one. */
  readonly version: number
  readonly updatedAt: number
}

const getBytes = (owner: string, now: number) =>
  canonical('kestro:settings-get:v1', did16(owner), now)

const putBytes = (owner: string, version: number, now: number) =>
  canonical('kestro:settings-put:v1', did16(owner), version, now)

/**
 * Keeps "never touched" apart from "off": what is not a boolean becomes undefined, not false.
 */
const toSwitch = (value: unknown) => (typeof value === 'boolean' ? value : undefined)

/**
 * `notifyOn` has no absent state, so all but a real true count as off: `{ notifyOn: 'true',
 * notifyDm: 0 }` gives false and undefined.
 */
function toRecord(value: unknown): AppSettingsRecord {
  const settings = asRecord(value)
  return {
    settingsEnc: asText(settings.settingsEnc),
    notifyOn: settings.notifyOn === true,
    notifyDm: toSwitch(settings.notifyDm),
    notifyGroup: toSwitch(settings.notifyGroup),
    notifyCall: toSwitch(settings.notifyCall),
    version: asNumber(settings.version),
    updatedAt: asNumber(settings.updatedAt),
  }
}

export type SettingsGateway = ReturnType<typeof createSettingsGateway>

export function createSettingsGateway(store: StorePorts) {
  const own = ownStore(store, { changed: 'Account settings session changed' })

  return {
    async getAppSettings(
      expectedDid?: string,
    ): Promise<{ found: false; settings: null } | { found: true; settings: AppSettingsRecord }> {
      const { session, ownerDid, base, prove } = await own(expectedDid)
      // The proof is made inside the callback, since `postSignedRead` may call it a second time
      // and needs a new time in it then.
      const reply = await store.postSignedRead('settings.get', base, '/v1/settings/get', () => ({
        ownerDid,
        ...prove((now) => getBytes(session.did, now)),
      }))
      if (reply.found !== true || !reply.settings) return { found: false, settings: null }
      return { found: true, settings: toRecord(reply.settings) }
    },

    /** Fails when the store has this version already: another device wrote first. */
    async putAppSettings(
      next: AppSettingsRecord,
      expectedDid?: string,
    ): Promise<{ version: number }> {
      const { session, ownerDid, base, prove } = await own(expectedDid)
      // Proven once, ahead of the body, so that `updatedAt` is the very time that was signed;
      // `next.updatedAt` is not sent. A refusal goes straight to the caller, as `postStore` does
      // not sign anew.
      const proven = prove((now) => putBytes(session.did, next.version, now))
      await store.postStore('settings.put', base, '/v1/settings/put', {
        ownerDid,
        settings: {
          settingsEnc: next.settingsEnc || undefined,
          notifyOn: next.notifyOn,
          notifyDm: next.notifyDm,
          notifyGroup: next.notifyGroup,
          notifyCall: next.notifyCall,
          version: String(next.version),
          updatedAt: proven.timestamp,
        },
        ...proven,
      })
      return { version: next.version }
    },
  }
}
