import { pseudonymOf } from '../../../crypto/index.ts'
import {
  AppCoreError,
  asRecord,
  asText,
  bytesToHex,
  createListeners,
  didHex,
  hexToBytes,
  messageOf,
} from '../../../lib/index.ts'
import type { SecretStore } from '../../../storage/index.ts'
import type { PrivacyGroupIdentity } from '../membership.ts'
import { parseSecret } from './parse-secret.ts'
import { createPrivacyLeaveOutbox, privacyAdmissionId } from './privacy-leaves.ts'

const identityKey = (did: string, groupId: string): string => `privgk.${didHex(did)}.${groupId}`
const ownerKey = (did: string, groupId: string): string => `privgk-owner.${didHex(did)}.${groupId}`

const formatIdentity = ({ sign, box }: PrivacyGroupIdentity): string =>
  JSON.stringify({
    signSk: bytesToHex(sign.secretKey),
    signPub: bytesToHex(sign.publicKey),
    boxSk: bytesToHex(box.secretKey),
    boxPub: bytesToHex(box.publicKey),
  })

function parseIdentity(text: string): PrivacyGroupIdentity {
  const stored = asRecord(parseSecret(text))
  const [signSk, signPub, boxSk, boxPub] = ['signSk', 'signPub', 'boxSk', 'boxPub'].map((name) => {
    const hex = asText(stored[name])
    if (!hex) throw new AppCoreError('ERR_PRIVACY_IDENTITY_DAMAGED', `no ${name}`)
    return hexToBytes(hex)
  })
  return {
    sign: { secretKey: signSk, publicKey: signPub },
    box: { secretKey: boxSk, publicKey: boxPub },
  }
}

export type GkState = 'present' | 'absent' | 'error'

export type PrivacyGk = ReturnType<typeof createPrivacyGk>

/** Who each account is in each of its privacy groups, and by which key a group knows its owner. */
export function createPrivacyGk(
  storage: SecretStore,
  clearPrivacyInviteLink: (did: string, groupId: string) => Promise<void>,
) {
  const privacyLeaves = createPrivacyLeaveOutbox(storage)
  const warn = (what: string) => (error: unknown) =>
    console.warn(`[privacy-gk] ${what} 失败:`, messageOf(error))
  const listeners = createListeners<[]>(warn('listener'))
  /** The own public keys in hex, for those who cannot wait. */
  const signPubs = new Map<string, string>()

  const remember = (did: string, groupId: string, gk: PrivacyGroupIdentity): Promise<void> =>
    privacyLeaves.rememberAdmission(did, groupId, privacyAdmissionId(gk))

  async function readIdentity(
    did: string,
    groupId: string,
  ): Promise<PrivacyGroupIdentity | undefined> {
    const text = await storage.get(identityKey(did, groupId))
    return text ? parseIdentity(text) : undefined
  }

  /** Undefined where there is none. Fails where one is there and cannot be read. */
  async function loadGk(did: string, groupId: string): Promise<PrivacyGroupIdentity | undefined> {
    const gk = await readIdentity(did, groupId)
    if (!gk) return
    const storageKey = identityKey(did, groupId)
    const signPub = bytesToHex(gk.sign.publicKey)
    if (signPubs.get(storageKey) !== signPub) {
      await remember(did, groupId, gk)
      signPubs.set(storageKey, signPub)
      listeners.emit()
    }
    return gk
  }

  async function getGk(did: string, groupId: string): Promise<PrivacyGroupIdentity | undefined> {
    try {
      return await loadGk(did, groupId)
    } catch (error) {
      warn('get')(error)
    }
  }

  return {
    privacyLeaves,
    loadGk,

    /** Takes an identity that cannot be read for none: whoever decides by that, asks `loadGk`. */
    getGk,

    /** Fails unless it is stored: no other copy need exist, and the group takes it only once. */
    async putGk(did: string, groupId: string, gk: PrivacyGroupIdentity): Promise<void> {
      await storage.set(identityKey(did, groupId), formatIdentity(gk))
      await remember(did, groupId, gk).catch(warn('put'))
    },

    async readGkState(did: string, groupId: string): Promise<GkState> {
      try {
        return (await readIdentity(did, groupId)) ? 'present' : 'absent'
      } catch (error) {
        warn('get')(error)
        return 'error'
      }
    },

    /** The saved invitation goes too. What fails is only logged. */
    async clearGk(did: string, groupId: string): Promise<void> {
      const removals = [
        storage.remove(identityKey(did, groupId)),
        storage.remove(ownerKey(did, groupId)),
        clearPrivacyInviteLink(did, groupId),
      ]
      await Promise.all(removals.map((removal) => removal.catch(warn('clear'))))
    },

    async putGroupOwnerAnon(did: string, groupId: string, signPubHex: string): Promise<void> {
      const save = () => storage.set(ownerKey(did, groupId), signPubHex.toLowerCase())
      await save().catch(warn('putOwnerAnon'))
    },

    async getGroupOwnerAnon(did: string, groupId: string): Promise<string | undefined> {
      try {
        const signPubHex = await storage.get(ownerKey(did, groupId))
        return signPubHex && /^[0-9a-f]{64}$/.test(signPubHex) ? signPubHex : undefined
      } catch (error) {
        warn('getOwnerAnon')(error)
      }
    },

    /**
     * Whether a notice is about the present stay in the group, or the last one where there is none.
     * Fails while the identity cannot be read.
     */
    async matchesPrivacyAdmission(
      did: string,
      groupId: string,
      admissionId: string,
    ): Promise<boolean> {
      const gk = await readIdentity(did, groupId)
      if (gk) return privacyAdmissionId(gk) === admissionId
      return (await privacyLeaves.admissions(did, groupId)).at(-1) === admissionId
    },

    /** Known once the identity was read. */
    getMySignPubHex: (did: string, groupId: string): string | undefined =>
      signPubs.get(identityKey(did, groupId)),

    async hydrateMySignPub(did: string, groupId: string): Promise<void> {
      if (!signPubs.has(identityKey(did, groupId))) await getGk(did, groupId)
    },

    clearMySignPub(did: string, groupId: string): void {
      if (signPubs.delete(identityKey(did, groupId))) listeners.emit()
    },

    subscribePrivacySignPub: listeners.add,

    /** The name under which the others see a member. */
    pseudonymFromSignPubHex: (groupId: string, signPubHex: string): string =>
      pseudonymOf(groupId, hexToBytes(signPubHex)),
  }
}
