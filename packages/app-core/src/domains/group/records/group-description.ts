import { openRemark, sealRemark } from '../../../crypto/index.ts'
import type { ConvPref, ConvPrefGateway } from '../../../gateways/index.ts'
import {
  AppCoreError,
  b64ToHex,
  didKey,
  hexToB64,
  isStaleVersion,
  messageOf,
} from '../../../lib/index.ts'

export interface GroupDescriptionPorts
  extends Pick<ConvPrefGateway, 'getConvPref' | 'putConvPref'> {
  /** The key that all devices of the account have; null where this one has none. */
  loadRemarkPdk(did: string): Promise<Uint8Array | null>
  /** Tells the account's other devices to read its preferences. */
  notify(ownerDid: string): Promise<void>
  serverTimeNow(): number
}

const recordOf = (sessionId: string): ConvPref => ({
  sessionAddr: sessionId,
  pinned: false,
  pinnedAt: 0,
  muted: false,
  muteUntil: 0,
  hidden: false,
  deleted: false,
  readWm: 0,
  version: 0,
  updatedAt: 0,
  ownerSeq: 0,
})

const purposeOf = (ownerDid: string, sessionId: string): string =>
  `kestro:group-description:v1:${didKey(ownerDid)}:${sessionId}`

export type GroupDescriptionRemote = ReturnType<typeof createGroupDescriptionRemote>

/** The private note on a group as the account's store keeps it: sealed, in the group's preferences. */
export function createGroupDescriptionRemote(ports: GroupDescriptionPorts) {
  async function keyOf(ownerDid: string): Promise<Uint8Array> {
    const pdk = await ports.loadRemarkPdk(ownerDid)
    if (pdk) return pdk
    throw new AppCoreError('ERR_REMARK_KEY_UNAVAILABLE', 'this device has no account data key')
  }

  const read = async (ownerDid: string, sessionId: string): Promise<ConvPref | null> =>
    (await ports.getConvPref(sessionId, ownerDid)).pref

  return {
    read,

    /** Empty where there is none. */
    async open(
      ownerDid: string,
      { sessionAddr, encryptedGroupDescription: sealed }: ConvPref,
    ): Promise<string> {
      if (!sealed) return ''
      const purpose = purposeOf(ownerDid, sessionAddr)
      return openRemark(await keyOf(ownerDid), b64ToHex(sealed), purpose)
    },

    /** Goes on top of `current`, or of what another device has written since. Gives the version. */
    async write(
      ownerDid: string,
      sessionId: string,
      text: string,
      current: ConvPref | null,
      isLive: () => boolean,
    ): Promise<number> {
      const sealed =
        text && hexToB64(sealRemark(await keyOf(ownerDid), text, purposeOf(ownerDid, sessionId)))

      async function put(base: ConvPref | null): Promise<number> {
        if (!isLive())
          throw new AppCoreError('ERR_STALE_SESSION', 'the note is not wanted any more')
        const before = base ?? recordOf(sessionId)
        const next = {
          ...before,
          encryptedGroupDescription: sealed,
          version: before.version + 1,
          updatedAt: ports.serverTimeNow(),
        }
        await ports.putConvPref(next, ownerDid)
        return next.version
      }

      const version = await put(current).catch(async (error) => {
        if (!isStaleVersion(error)) throw error
        return put(await read(ownerDid, sessionId))
      })
      ports.notify(ownerDid).catch((error) => {
        console.warn('[group-note] account sync notice failed', messageOf(error))
      })
      return version
    },
  }
}
