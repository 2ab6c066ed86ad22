import { announcementKey, selectGroupKey } from '../../../../crypto/index.ts'
import type { GroupRecord } from '../../../../gateways/index.ts'
import { b64ToBytes, messageOf } from '../../../../lib/index.ts'
import type { GroupKey } from '../../membership.ts'
import type { AnnouncementState, GroupKeyring } from '../../records/index.ts'
import { openAnnouncement, unpackAnnounceEnc } from './envelope.ts'

export interface AnnouncementReaderPorts
  extends Pick<AnnouncementState, 'getAnnouncementKey' | 'putAnnouncementKey' | 'setAnnouncement'>,
    Pick<GroupKeyring, 'loadGroupKeyRing'> {}

/** What of a group's record says something of its announcement. */
export type AnnouncedGroup = Partial<Pick<GroupRecord, 'announcementEnc' | 'metaVersion'>>

const NOTHING = new Uint8Array()
const NO_EPOCH = -1

export type AnnouncementReader = ReturnType<typeof createAnnouncementReader>

/** Reads the groups' announcements, and gives their keys to members who cannot derive them. */
export function createAnnouncementReader(ports: AnnouncementReaderPorts) {
  const { getAnnouncementKey, putAnnouncementKey, setAnnouncement, loadGroupKeyRing } = ports
  /** As each group's record had it last; empty where the group has none. */
  const envelopes = new Map<string, Uint8Array>()

  async function read(selfDid: string, groupId: string, enc: string, metaVersion: number) {
    const [ring, shared] = await Promise.all([
      loadGroupKeyRing(selfDid, groupId),
      getAnnouncementKey(selfDid, groupId),
    ])
    const bytes = b64ToBytes(enc)
    envelopes.set(groupId, bytes)
    const plain = openAnnouncement(
      bytes,
      groupId,
      (epoch) => selectGroupKey(ring, epoch),
      (epoch) => (shared?.epoch === epoch ? shared.key : undefined),
    )
    setAnnouncement(groupId, { hasEnc: true, plain, metaVersion }, selfDid)

    const envelope = unpackAnnounceEnc(bytes)
    if (!envelope) return NO_EPOCH
    const { ver, keyEpoch: epoch } = envelope
    const groupKey = selectGroupKey(ring, epoch)
    if (plain && ver === 2 && groupKey && shared?.epoch !== epoch) {
      // Ready for members who join after this epoch.
      const key = announcementKey(groupKey, groupId, epoch)
      await putAnnouncementKey(selfDid, groupId, { epoch, key })
    }
    return epoch
  }

  return {
    /** Answers the epoch that the announcement is sealed for, or -1. Never fails. */
    async applyAnnouncement(
      selfDid: string,
      groupId: string,
      { announcementEnc, metaVersion = 0 }: AnnouncedGroup,
    ): Promise<number> {
      if (!announcementEnc) {
        envelopes.set(groupId, NOTHING)
        setAnnouncement(groupId, { hasEnc: false, plain: null, metaVersion }, selfDid)
        return NO_EPOCH
      }
      try {
        return await read(selfDid, groupId, announcementEnc, metaVersion)
      } catch (error) {
        console.warn(`[announce] 解公告出错 group=${groupId.slice(0, 8)}`, messageOf(error))
        setAnnouncement(groupId, { hasEnc: true, plain: null, metaVersion }, selfDid)
        return NO_EPOCH
      }
    },

    /** 0 for none. Undefined until the group's record was read. */
    announcementEnvelopeVersion(groupId: string): 0 | 1 | 2 | undefined {
      const bytes = envelopes.get(groupId)
      return bytes && (unpackAnnounceEnc(bytes)?.ver ?? 0)
    },

    /** What a new member is given. */
    async announcementKeyToShare(selfDid: string, groupId: string): Promise<GroupKey | undefined> {
      const held = await getAnnouncementKey(selfDid, groupId)
      const bytes = envelopes.get(groupId)
      if (!held || !bytes) return held
      const envelope = unpackAnnounceEnc(bytes)
      return envelope?.ver === 2 && envelope.keyEpoch === held.epoch ? held : undefined
    },

    /** Whether the key that another member gave is kept. One that opens nothing here is not. */
    async acceptAnnouncementKey(
      selfDid: string,
      groupId: string,
      epoch: number,
      key: Uint8Array,
    ): Promise<boolean> {
      const bytes = envelopes.get(groupId)
      if (bytes?.length === 0) return false
      if (bytes) {
        const envelope = unpackAnnounceEnc(bytes)
        const isCurrent = envelope?.ver === 2 && envelope.keyEpoch === epoch
        const noGroupKey = () => undefined
        if (!isCurrent || !openAnnouncement(bytes, groupId, noGroupKey, () => key)) {
          const what = `group=${groupId.slice(0, 8)} epoch=${epoch}`
          console.warn(`[announce] 交来的公告钥开不了当前公告,不收 ${what}`)
          return false
        }
      } else if ((await getAnnouncementKey(selfDid, groupId))?.epoch === epoch) {
        return true
      }
      await putAnnouncementKey(selfDid, groupId, { epoch, key })
      return true
    },
  }
}
