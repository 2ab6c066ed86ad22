import type { ServerClock } from '../../../../gateways/index.ts'
import { bytesToB64, didHex, messageOf } from '../../../../lib/index.ts'
import type { GroupKey, GroupKind } from '../../membership.ts'
import type {
  AnnouncementState,
  AnnouncementText,
  GroupAnnouncement,
  GroupKeyring,
} from '../../records/index.ts'
import { sealAnnouncement } from './envelope.ts'
import type { AnnouncedGroup, AnnouncementReader } from './reader.ts'

interface AnnouncementPatch {
  /** Base64; empty to take the announcement away. */
  readonly announcementEnc: string
  readonly metaVersion?: number
}

export interface AnnouncementServicePorts
  extends Pick<AnnouncementReader, 'announcementEnvelopeVersion' | 'applyAnnouncement'>,
    Pick<AnnouncementState, 'getAnnouncement'>,
    Pick<GroupKeyring, 'loadGroupKeyRing'>,
    Pick<ServerClock, 'serverTimeNow'> {
  /** Waits for a newest key that nobody has who was removed, and fails while there is none. */
  awaitSafeKey(groupId: string, kind: GroupKind): Promise<void>
  /** These leave the rest of the group's record as it is. */
  updateGroupMeta(groupId: string, patch: AnnouncementPatch): Promise<unknown>
  updatePrivacyGroupMeta(
    selfDid: string,
    groupId: string,
    patch: AnnouncementPatch,
  ): Promise<unknown>
  storeGetGroup(groupId: string): Promise<AnnouncedGroup | null>
  storeGetPrivacyGroup(groupId: string): Promise<AnnouncedGroup | null>
}

export interface AnnouncementRefresh extends GroupAnnouncement {
  /** For which epoch it is sealed, or -1 where that is not known. */
  readonly sealedEpoch: number
}

interface Place {
  readonly selfDid: string
  readonly groupId: string
  readonly isPrivacy: boolean
}

export type AnnouncementService = ReturnType<typeof createAnnouncementService>

/** What owners do with their groups' announcements. */
export function createAnnouncementService(ports: AnnouncementServicePorts) {
  const { announcementEnvelopeVersion, applyAnnouncement, getAnnouncement } = ports

  async function publish(
    { selfDid, groupId, isPrivacy }: Place,
    patch: AnnouncementPatch,
    /** Of the record that is changed. */
    { metaVersion }: Pick<GroupAnnouncement, 'metaVersion'>,
  ): Promise<void> {
    await (isPrivacy
      ? ports.updatePrivacyGroupMeta(selfDid, groupId, patch)
      : ports.updateGroupMeta(groupId, patch))
    await applyAnnouncement(selfDid, groupId, { ...patch, metaVersion: metaVersion + 1 })
  }

  async function newestKey({ selfDid, groupId }: Place): Promise<GroupKey | undefined> {
    const ring = await ports.loadGroupKeyRing(selfDid, groupId)
    const epoch = Math.max(...ring.keys())
    const key = ring.get(epoch)
    return key && { epoch, key }
  }

  async function refresh({ selfDid, groupId, isPrivacy }: Place): Promise<AnnouncementRefresh> {
    const name = groupId.slice(0, 8)
    let sealedEpoch = -1
    try {
      const read = isPrivacy ? ports.storeGetPrivacyGroup : ports.storeGetGroup
      const group = await read(groupId)
      if (group) sealedEpoch = await applyAnnouncement(selfDid, groupId, group)
      else console.warn(`[announce] 取群对象为空 group=${name} privacy=${isPrivacy}`)
    } catch (error) {
      console.warn(`[announce] 拉取失败 group=${name}`, messageOf(error))
    }
    return { ...getAnnouncement(groupId), sealedEpoch }
  }

  /**
   * The same text under the newest key, unless that is what it has. Whoever makes that key calls this,
   * and so it never waits for one.
   */
  async function reseal(
    place: Place,
    view: AnnouncementRefresh,
    isDone: (newestEpoch: number) => boolean,
  ): Promise<void> {
    const { hasEnc, plain } = view
    if (!hasEnc || !plain) return
    const newest = await newestKey(place)
    if (!newest || isDone(newest.epoch)) return
    const { epoch, key } = newest
    const announcementEnc = bytesToB64(sealAnnouncement(key, epoch, place.groupId, plain))
    // Refused where somebody has written meanwhile: the earlier text would replace theirs.
    await publish(place, { announcementEnc, metaVersion: view.metaVersion + 1 }, view)
    console.log(`[announce] 已重封公告 group=${place.groupId.slice(0, 8)} epoch=${epoch}`)
  }

  return {
    /** Never fails: what cannot be read stays as it is shown. */
    refreshAnnouncement: (
      selfDid: string,
      groupId: string,
      isPrivacy: boolean,
    ): Promise<AnnouncementRefresh> => refresh({ selfDid, groupId, isPrivacy }),

    /** An empty text takes the announcement away. */
    async writeAnnouncement(announcement: Place & { readonly text: string }): Promise<void> {
      const { selfDid, groupId, isPrivacy } = announcement
      const text = announcement.text.trim()
      if (text) await ports.awaitSafeKey(groupId, isPrivacy ? 'privacy' : 'normal')
      const view = getAnnouncement(groupId)
      if (!text) return await publish(announcement, { announcementEnc: '' }, view)

      const newest = await newestKey(announcement)
      if (!newest) throw new Error('本机没有本群群钥,无法加密公告')
      const by = isPrivacy ? '' : didHex(selfDid)
      const plain: AnnouncementText = { text, by, at: ports.serverTimeNow() }
      const sealed = sealAnnouncement(newest.key, newest.epoch, groupId, plain)
      await publish(announcement, { announcementEnc: bytesToB64(sealed) }, view)
    },

    /** After a new key, so that whoever joins from now on can read it. Never fails. */
    async resealAnnouncementIfNeeded(
      selfDid: string,
      groupId: string,
      isPrivacy: boolean,
    ): Promise<void> {
      const place = { selfDid, groupId, isPrivacy }
      try {
        const view = await refresh(place)
        const isSecond = announcementEnvelopeVersion(groupId) === 2
        await reseal(place, view, (newest) => isSecond && view.sealedEpoch === newest)
      } catch (error) {
        console.warn('[announce] 重封失败(下次改公告/换代会自愈):', messageOf(error))
      }
    },

    /** Before new members come, who could not be given the key of the first version. Never fails. */
    async upgradeLegacyAnnouncement(
      selfDid: string,
      groupId: string,
      isPrivacy: boolean,
    ): Promise<void> {
      const isOld = () => announcementEnvelopeVersion(groupId) === 1
      if (!isOld() && announcementEnvelopeVersion(groupId) !== undefined) return
      const place = { selfDid, groupId, isPrivacy }
      try {
        const view = await refresh(place)
        if (isOld()) await reseal(place, view, () => false)
      } catch (error) {
        console.warn('[announce] 旧版公告升级失败(下次接待新人时再试):', messageOf(error))
      }
    },
  }
}
