import {
  type ConversationKinds,
  createAnnouncedJoinState,
  createAnnouncementState,
  createGroupAvatars,
  createGroupKeyring,
  createGroupsStore,
  createGroupVisibleFrom,
  createInviteCardState,
  createPrivacyGk,
  createPrivacyInviteLinks,
  type GroupNotes,
} from '@quorl/app-core/domains/group'
import {
  type AccountPorts,
  type AnnouncementServicePorts,
  createAnnouncementReader,
  createAnnouncementService,
  createGroupInviteExpiry,
  createGroupInviteLoader,
  createGroupInviteState,
  createNormalGroupService,
  createPrivacyGroupService,
  type GroupConversations,
  type NormalGroupGateway,
  type NormalGroupPorts,
  type PrivacyGroupPorts,
  type PrivacyServiceGateway,
} from '@quorl/app-core/domains/group/services'
import {
  createGroupRelay,
  createGroupTransport,
  createKeyTimes,
} from '@quorl/app-core/domains/group/traffic'
import { createPrivacyPushBinding, createPushTokenCodec } from '@quorl/app-core/domains/push'
import {
  createGroupGateway,
  createPrivacyGroupGateway,
  createPushGateway,
} from '@quorl/app-core/gateways'
import { didKey, joined, without } from '@quorl/app-core/lib'
import { randomBytes, sealToBox } from '@quorl/crypto-app-sdk'
import { createGroupDao } from '@quorl/persistence/dao'
import type { AccountDb } from '@quorl/persistence/database'
import type { LoginServices } from '../devices/index.ts'
import { createInfoMetadata } from './info-metadata.ts'
import { createSharedReads } from './shared-reads.ts'

/** How the account's conversations and people come into its groups. */
export interface GroupSurroundings
  extends GroupConversations,
    AccountPorts,
    ConversationKinds,
    Pick<AnnouncementServicePorts, 'awaitSafeKey'>,
    Pick<NormalGroupPorts, 'broadcastGroupSystemMessage' | 'memberLabel' | 'isRead'>,
    Pick<PrivacyGroupPorts, 'notifyPrivacyLeave' | 'repeatUnheard'> {
  /** Those that only this account uses, too. */
  memberNames(did: string): Promise<readonly string[]>
}

export interface GroupServicesPorts {
  readonly database: AccountDb
  readonly host: LoginServices
  readonly notes: GroupNotes
  readonly timeline: GroupSurroundings
  /** Looks which of the account's privacy groups exist no more. */
  sweepDissolved(): Promise<unknown>
}

export type DesktopGroupServices = ReturnType<typeof createDesktopGroupServices>

/** What the account has of its groups and can do in them. Nothing is read or sent before it is asked. */
export function createDesktopGroupServices(ports: GroupServicesPorts) {
  const { database, host, notes, timeline, sweepDissolved } = ports
  const { engine, kv, loadRemarkPdk } = host
  const { store, swarm } = host.services
  const { serverTimeNow } = store
  const secure = engine.chatSecure()
  const gateway = createGroupGateway(store)
  const privacyGateway = createPrivacyGroupGateway(store)

  const groups = createGroupsStore({
    repository: { ...database, ...createGroupDao(database.dbWrite) },
    serverTimeNow,
  })
  const keyTimes = createKeyTimes(engine)
  const keys = createGroupKeyring(secure, keyTimes.learn)
  const links = createPrivacyInviteLinks(secure)
  const gk = createPrivacyGk(secure, links.clearPrivacyInviteLink)
  const info = createInfoMetadata()
  const { getGroup, readPrivacyGroup, roster } = createSharedReads({
    gateway,
    privacyGateway,
    groups,
    gk,
    info,
    sweepDissolved,
  })
  const avatars = createGroupAvatars(host.preferences)
  const announcedJoins = createAnnouncedJoinState(kv)
  const visible = createGroupVisibleFrom(kv)
  const announcements = createAnnouncementState(secure)
  const reader = createAnnouncementReader({ ...announcements, ...keys })
  const inviteState = createGroupInviteState()
  const inviteCards = createInviteCardState(kv)

  const shared = {
    ...joined(timeline, groups, keys, gk, announcedJoins, reader, announcements, notes),
    setGroupAvatarRef: avatars.setGroupAvatarRef,
    serverTimeNow,
  }
  const normalPorts: NormalGroupPorts = {
    ...joined(shared, inviteState),
    settlePendingInviteApplication: inviteCards.settlePendingInviteApplication,
    gateway: { ...without(gateway, 'getGroup'), getGroup },
  }
  const privacyPorts: PrivacyGroupPorts = {
    ...joined(shared, links),
    loadRemarkPdk,
    kvSet: kv.set,
    kvRemove: kv.remove,
    gateway: { ...without(privacyGateway, 'getPrivacyGroup'), getPrivacyGroup: readPrivacyGroup },
  }
  const normal = createNormalGroupService(normalPorts)
  const privacy = createPrivacyGroupService(privacyPorts)

  // These read the groups by themselves: an answer to somebody else may be too old for them.
  const invitePorts = {
    ...joined(gateway, privacyGateway, gk, links, inviteState),
    ensureInvite: normal.ensureInvite,
    regenerateInvite: normal.regenerateInvite,
    buildPrivacyInviteLink: privacy.buildPrivacyInviteLink,
    requireSession: store.requireSession,
    serverTimeNow,
  }
  const expiry = createGroupInviteExpiry(invitePorts)
  const announcementPorts = {
    ...joined(reader, keys, announcements),
    awaitSafeKey: timeline.awaitSafeKey,
    serverTimeNow,
    updateGroupMeta: normal.updateGroupMeta,
    updatePrivacyGroupMeta: privacy.updatePrivacyGroupMeta,
    storeGetGroup: (groupId: string) => gateway.getGroup(groupId),
    storeGetPrivacyGroup: privacyGateway.getPrivacyGroup,
  }
  const push = createPrivacyPushBinding({
    ...joined(createPushGateway(store), createPushTokenCodec({ sealToBox })),
    kvGet: kv.get,
    kvSet: kv.set,
    randomBytes,
    now: serverTimeNow,
    getGk: async (did, groupId) => (await gk.getGk(did, groupId)) ?? null,
    acquireToken: async () => null, // nothing wakes a desktop
    async resolveHomeHint(did) {
      const { shard_id: shard } = await swarm.swarmLookup('receiver', didKey(did))
      return `${shard ?? ''}`
    },
    getDeviceId: async (did) => (await host.device.deviceSessionForDid(did))?.deviceId ?? null,
  })

  return {
    gateway,
    privacyGateway,
    groups,
    keys,
    keyTimes,
    gk,
    announcedJoins,
    avatars,
    inviteCards,
    visible,
    normal,
    privacy,
    readPrivacyGroup,
    info,
    notes,
    announcements: joined(reader, createAnnouncementService(announcementPorts), announcements),
    roster,
    push,
    wire: createGroupTransport(createGroupRelay(normal), engine),

    /** Of the groups that the account owns. */
    invites: {
      ...createGroupInviteLoader(joined(invitePorts, expiry)),
      saveGroupInviteExpiry: expiry.saveGroupInviteExpiry,
      getGroupInviteExpiry: inviteState.getGroupInviteExpiry,
      subscribe: inviteState.subscribe,
    },

    /** Writes an announcement of which the caller saves the sealed text, in its own way. */
    announcementWriter(save: (announcementEnc: string) => Promise<unknown>) {
      return createAnnouncementService({
        ...announcementPorts,
        updateGroupMeta: (_, { announcementEnc }) => save(announcementEnc),
        updatePrivacyGroupMeta: (_, __, { announcementEnc }) => save(announcementEnc),
      }).writeAnnouncement
    },

    /** Both change the record that the caller has verified, by what it gives in place of the store. */
    editNormal: (own: Partial<NormalGroupGateway>) =>
      createNormalGroupService({ ...normalPorts, gateway: { ...normalPorts.gateway, ...own } })
        .updateGroupMeta,
    editPrivacy: (own: Partial<PrivacyServiceGateway>) =>
      createPrivacyGroupService({ ...privacyPorts, gateway: { ...privacyPorts.gateway, ...own } })
        .updatePrivacyGroupMeta,
  }
}
