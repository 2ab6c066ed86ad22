import { onTestFinished } from 'vitest'
import { createIntake } from '../../../../../../../dev-network/src/store/intake.ts'
import { anonSignCanonical, genGk, openGroupText } from '../../../../crypto/index.ts'
import {
  createAccountGateway,
  createMessageGateway,
  type GroupMember,
  privacyCanon,
} from '../../../../gateways/index.ts'
import { gatewaysOver } from '../../../../gateways/testing/gateways.ts'
import { testNetwork } from '../../../../gateways/testing/network.ts'
import { signIn } from '../../../../gateways/testing/signed-in.ts'
import { bytesToB64, bytesToHex, didKey, hexToBytes, normalizeDid } from '../../../../lib/index.ts'
import { decodeGroupBundle, encodeGroupBundle, MSG_TYPE } from '../../../../lib/proto/index.ts'
import { createDisk } from '../../../../storage/testing/disk.ts'
import { createConversationTimeline, createConvPrefsStore } from '../../../conversation/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import {
  createGroupState,
  createMessageDeps,
  createMessageEngine,
} from '../../../message/chat/runtime/index.ts'
import type { SendOptions } from '../../../message/chat/send/index.ts'
import { memoryStorage } from '../../../message/chat/session/testing/storage.ts'
import {
  createIncomingMessages,
  createMessageMutations,
  createReceiptApplication,
} from '../../../message/flows/index.ts'
import { temporaryInstallation } from '../../../message/testing/temporary.ts'
import {
  adoptByProof,
  createGroupKeys,
  createRecoveryGate,
  firstReadableEpoch,
} from '../../keys/index.ts'
import {
  createAnnouncedJoinState,
  createGroupKeyring,
  createGroupsStore,
  createGroupVisibleFrom,
  createPrivacyGk,
} from '../../records/index.ts'
import { buildGroupBundle, openGroupBundleRaw, verifyGroupBundleSig } from '../bundle.ts'
import {
  createGroupRelay,
  createGroupTraffic,
  createGroupTransport,
  createIncomingGroupMessages,
  createKeyTimes,
  createSystemRecords,
  type GroupSealing,
  type GroupTrafficPorts,
} from '../index.ts'

const nothing = async () => {}
const never = async (): Promise<never> => {
  throw new Error('not in this test')
}

/** What outlives a run of a device's program. */
export const newDisk = () => ({
  files: createDisk(),
  installation: temporaryInstallation(),
  isFull: false,
})

/** People over one service network, each with the messages of their groups as the program has them. */
export async function groupPeople() {
  const net = await testNetwork()
  const clock = {
    ahead: 0,
    get now() {
      return Date.now() + this.ahead
    },
  }
  const intake = createIntake({ state: net.state, now: () => clock.now })
  const listeners = new Set<{ topic: string; take(payload: Uint8Array): unknown }>()
  const inboxes = new Map<
    object,
    (from: string, to: string, type: number, body: Uint8Array) => Promise<void>
  >()
  const underWay = new Set<Promise<unknown>>()

  function begin(work: unknown): void {
    const tracked = Promise.resolve(work)
      .catch((error) => console.warn(error))
      .finally(() => underWay.delete(tracked))
    underWay.add(tracked)
  }

  /** Puts bytes on a topic, as anybody can. */
  function publish(topic: string, payload: Uint8Array): void {
    for (const { contentTopic, payload: stamped } of intake.take(topic, payload)) {
      for (const { topic: heard, take } of listeners)
        if (heard === contentTopic) begin(take(stamped))
    }
  }

  async function start(
    account = net.phone.createAccount(),
    disk = newDisk(),
    deviceId = account.device.deviceId,
  ) {
    const { files, installation } = disk
    const services = signIn(net, account, files.preferences)
    const self = { ...services.session, deviceId } as DeviceSession
    const { kv, secure } = memoryStorage(files)
    const deps = createMessageDeps()
    deps.configureMessageDeps({ kv, secure })
    const serverTimeNow = () => clock.now
    const engine = {
      ...createMessageEngine({ deps, services, accounts: createAccountGateway(services.store) }),
      serverTimeNow,
    }
    const { state, storage, chats, accounts, prefRows, stop } = installation.start(clock)
    const prefs = createConvPrefsStore({
      repository: { ...accounts, ...prefRows },
      loadSync: never,
      serverTimeNow,
      applyGroupNotePrefs: nothing,
    })
    const timeline = createConversationTimeline(state, {
      ...storage,
      ...chats,
      ...prefs,
      daoDeleteConversation: chats.deleteConversation,
      setPrefMuted: prefs.setMuted,
      discardMediaSources() {},
      stopConversationFileSends() {},
      allMyGroups: () => [],
    })
    await prefs.loadConvPrefsForDid(self.did)
    await storage.loadChatForDid(self.did)
    const writing = { writeMessage: storage.persistMsg, changeStoredRows: storage.changeStoredRows }
    const incoming = createIncomingMessages(state, {
      ...writing,
      chatDiag() {},
      allowsIncoming: () => true,
      ensureConversation: timeline.addConversation,
      reviveConversation: timeline.reviveConv,
      isForeground: () => true,
      sendReadReceipt() {},
      notifyIncoming() {},
    })
    const rows = createIncomingGroupMessages(state, {
      ...writing,
      ...incoming,
      addGroupConversation: timeline.addGroupConversation,
      reviveConversation: timeline.reviveConv,
      isForeground: () => true,
      sendReadReceipt() {},
    })

    const groups = createGroupsStore({
      repository: {
        getAccountDb: () => null,
        openAccountDb: never,
        loadMyGroups: never,
        loadDissolvedGroupIds: never,
        loadGroupMembers: never,
        upsertMyGroup: nothing,
        removeMyGroup: nothing,
        replaceGroupMembers: nothing,
        upsertGroupMember: nothing,
        removeGroupMember: nothing,
      },
      serverTimeNow,
    })
    const keyTimes = createKeyTimes(engine)
    const keyring = createGroupKeyring(secure, keyTimes.learn)
    let isOnline = true

    const sealing: GroupSealing = {
      async sealGroupOutgoing(sender, groupId, seq, plaintext) {
        const current = await keyring.currentGroupKey(sender.did, groupId)
        if (!current) throw new Error(`[group] ${groupId} 无群钥,无法发送(需先建群/入群收钥)`)
        const { keyEpoch, key } = current
        const bundle = buildGroupBundle(sender, groupId, keyEpoch, seq, key, plaintext)
        return { keyEpoch, content: encodeGroupBundle(bundle) }
      },
      async openGroupIncoming(did, groupId, content, senderHex, deviceHex, seq, accountIk) {
        const bundle = decodeGroupBundle(content)
        const origin = { senderHex, deviceHex, seq }
        const { keyEpoch, nonce, ciphertext } = bundle
        const held = await keyring.heldGroupKeys(did, groupId)
        let key = held.find(({ epoch }) => epoch === keyEpoch)?.key
        if (!key) {
          if (!verifyGroupBundleSig(bundle, origin, accountIk)) throw new Error('群消息鉴权无效')
          const chain = adoptByProof(held, keyEpoch, 'normal', groupId, (candidate) => {
            try {
              openGroupText(candidate, nonce, ciphertext, groupId, keyEpoch)
              return true
            } catch {
              return false
            }
          })
          if (!chain) return { status: 'held', keyEpoch }
          await keyring.putGroupKeys(did, groupId, chain)
          key = chain.at(-1)?.key ?? new Uint8Array()
        }
        const raw = openGroupBundleRaw(bundle, key, origin, accountIk)
        return { status: 'ok', text: new TextDecoder().decode(raw), raw }
      },
    }

    const keyRecoveryGate = createRecoveryGate({ serverTimeNow })
    const gateways = gatewaysOver(services.store)
    const transport = {
      state: 'connected',
      publish: async (topic: string, payload: Uint8Array) => publish(topic, payload),
      subscribe(topic: string, take: (payload: Uint8Array) => unknown) {
        const listener = { topic, take }
        listeners.add(listener)
        return () => listeners.delete(listener)
      },
    }
    const ports = {
      ...engine,
      ...createAnnouncedJoinState(kv),
      ...keyring,
      ...createPrivacyGk(secure, nothing),
      ...createGroupVisibleFrom(kv),
      ...groups,
      ...gateways,
      ...createMessageGateway(services.store),
      ...storage,
      flushWrites: async () => !disk.isFull && storage.flushWrites(),
      ...rows,
      ...createSystemRecords(state, { ...writing, meetingRecordPreview: () => '群会议已结束' }),
      ...createMessageMutations(state, {
        ...writing,
        accountDid: () => self.did,
        allowsIncoming: () => true,
        editSender: () => null,
        reactionSender: () => null,
        applyReactionLocal: incoming.applyReactionLocal,
        fetchLinkPreview: async () => null,
      }),
      ...createReceiptApplication(state, { ...writing, noteReceiptState() {} }),
      beginMergeBatch: () => state.beginMergeBatch(),
      endMergeBatch: () => state.endMergeBatch(),
      conversationIdForGroup: timeline.conversationIdForGroup,
      addGroupConversation: timeline.addGroupConversation,
      conversationKind: (groupId: string) =>
        state.snapshot().find((chat) => chat.groupId === groupId)?.kind as 'group' | undefined,
      keyRecoveryGate,
      keyTimes,
      wire: createGroupTransport(createGroupRelay(sealing), engine),
      callEventIngress: { accept: async () => 'suppressed' },
      session: () => self,
      sameAccount: () => true,
      connected: () => isOnline,
      deps: () => ({}),
      waitForBlockList: async () => true,
      transport: () => transport,
      async sendPlaintext(to: string, body: Uint8Array, { messageType = 0 }: SendOptions = {}) {
        for (const [device, receive] of inboxes) {
          if (device !== own) begin(receive(self.did, to, messageType, body))
        }
        return 1
      },
      upgradeLegacyAnnouncement: nothing,
      resealAnnouncementIfNeeded: nothing,
      applyAnnouncement: nothing,
      refreshAnnouncement: nothing,
      announcementKeyToShare: async () => undefined,
      acceptAnnouncementKey: async () => false,
      getAnnouncement: () => ({ hasEnc: false, plain: null, metaVersion: 0 }),
      confirmInviteApplication: nothing,
      refreshGroupState: nothing,
      flushPrivacyLeaves: nothing,
      flushOutboxForGroup: nothing,
      devTagFor: async () => new Uint8Array(16),
      memberLabel: (did: string) => didKey(did).slice(0, 3),
      personDisplayName: (did: string) => didKey(did).slice(0, 3),
      meetingRecordSubtitle: (_: unknown, host: string) => host,
    }
    const groupState = createGroupState<GroupMember>({
      ...ports,
      firstReadableEpoch,
      refreshGroupSubs: () => traffic.refreshGroupSubs(),
      pullGroup: (groupId) => traffic.pullGroup(groupId),
      broadcastGroupSystem: (...notice) => traffic.broadcastGroupSystem(...notice),
      checkPrivacyMembership: (session) => keys.checkPrivacyMembership(session),
      sendPrivacyKeyReq: (groupId) => keys.sendPrivacyKeyReq(groupId),
      serveGroupKey: (...admission) => keys.serveGroupKey(...admission),
    })
    const all = { ...ports, ...groupState }
    const keys = createGroupKeys({
      ...all,
      refreshGroupSubs: () => traffic.refreshGroupSubs(),
      pullGroup: (groupId: string) => traffic.pullGroup(groupId),
      broadcastGroupSystem: (groupId: string, text: string) =>
        traffic.broadcastGroupSystem(groupId, text),
      privacyIdentityMatches: (...identity: Parameters<typeof traffic.privacyIdentityMatches>) =>
        traffic.privacyIdentityMatches(...identity),
    } as never)
    const traffic = createGroupTraffic({ ...all, ...keys } as unknown as GroupTrafficPorts)
    const own = {}
    inboxes.set(own, async (from, to, type, body) => {
      const sender = hexToBytes(didKey(from))
      if (!isOnline || ![to, from].map(didKey).includes(didKey(self.did))) return
      if (type === MSG_TYPE.GROUP_KEY_DIST) await keys.ingestGroupKey(sender, body)
      else if (didKey(to) === didKey(self.did)) await keys.onGroupKeyReq(sender, body)
    })
    traffic.watchGroups()
    groups.subscribeMyGroups(traffic.refreshGroupSubs)
    onTestFinished(async () => {
      traffic.forgetTraffic()
      await stop()
    })

    return {
      ...all,
      ...keys,
      ...traffic,
      account,
      kvTexts: files.preferences,
      did: self.did,
      self,
      state,

      /** Without a connection nothing comes live, and no key either. */
      goOffline(): void {
        isOnline = false
        groupState.releaseGroupSubscriptions()
      },
      async comeBack(): Promise<void> {
        isOnline = true
        traffic.refreshGroupSubs()
        await traffic.pullGroups()
      },

      async end(): Promise<void> {
        this.goOffline()
        inboxes.delete(own)
        traffic.forgetTraffic()
        await storage.flushWrites()
        await stop()
      },

      /** By their texts; own ones after a `>`. */
      texts: (groupId: string): string[] =>
        (state.snapshot().find((chat) => chat.groupId === groupId)?.messages ?? []).map(
          ({ fromMe, text }) => (fromMe ? `> ${text}` : text),
        ),
    }
  }
  type Device = Awaited<ReturnType<typeof start>>

  /** When nothing is on its way any more. */
  async function quiet(): Promise<void> {
    while (underWay.size > 0) await Promise.all(underWay)
  }

  return {
    net,
    clock,
    start,
    publish,
    quiet,

    /** The owner has made a normal group with these people, and each of them has its key. */
    async makeGroup(owner: Device, ...members: Device[]): Promise<string> {
      const groupId = crypto.randomUUID().replaceAll('-', '')
      const dids = members.map(({ did }) => did)
      const group = { groupId, ownerDid: owner.did, name: 'walks', memberCap: 500 }
      await owner.createGroup({ ...group, initialMemberDids: dids })
      const key = crypto.getRandomValues(new Uint8Array(32))
      for (const device of [owner, ...members]) {
        await device.putGroupKey(device.did, groupId, 0, key)
        device.upsertMyGroup({ groupId, role: device === owner ? 'owner' : 'member', joinedAt: 0 })
        const roster = await device.listMembers(groupId)
        device.setGroupMembers(
          groupId,
          roster.map((row) => ({ ...row, memberRef: normalizeDid(row.memberRef) })),
        )
      }
      return groupId
    },

    /** The same for a privacy group, which its members join by the owner's word. */
    async makePrivacyGroup(owner: Device, ...members: Device[]): Promise<string> {
      const groupId = crypto.randomUUID().replaceAll('-', '')
      const ownerGk = genGk()
      const ownerAnon = bytesToHex(ownerGk.sign.publicKey)
      await owner.createPrivacyGroup({ groupId, ownerGk, name: 'quiet', memberCap: 500 })
      await owner.putGroupKey(owner.did, groupId, 1, crypto.getRandomValues(new Uint8Array(32)))
      const signed = privacyCanon.invite(groupId, 1, 0)
      const ownerSig = bytesToB64(anonSignCanonical(ownerGk.sign.secretKey, signed))
      for (const device of [owner, ...members]) {
        const gk = device === owner ? ownerGk : genGk()
        if (gk !== ownerGk)
          await device.registerAnonMember(groupId, gk, { ver: 1, expiry: 0, ownerSig })
        await device.putGk(device.did, groupId, gk)
        await device.putGroupOwnerAnon(device.did, groupId, ownerAnon)
        device.addGroupConversation(groupId, 'quiet', 'privacy')
        device.upsertMyGroup({ groupId, role: device === owner ? 'owner' : 'member', joinedAt: 0 })
      }
      await owner.distributePrivacyGroupKey(groupId)
      await quiet()
      return groupId
    },
  }
}
