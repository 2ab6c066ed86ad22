import {
  createGroupDescriptionRemote,
  createGroupNotes,
  decodePrivacyLeave,
  encodePrivacyLeave,
} from '@quorl/app-core/domains/group'
import {
  createGroupFromForm,
  createGroupInviteJoin,
  createGroupUiCommands,
  createMemberLabel,
  createMemberNames,
  newGroupId,
} from '@quorl/app-core/domains/group/services'
import type { Conversation, TextSender } from '@quorl/app-core/domains/message'
import type { CallPorts } from '@quorl/app-core/domains/message/chat/runtime'
import { createConvPrefGateway } from '@quorl/app-core/gateways'
import { createLaterTries, messageOf, singleFlight } from '@quorl/app-core/lib'
import { AccountSyncScope } from '@quorl/protocol-ts'
import { isolated } from '@quorl/ui-shared/i18n'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { AccountContacts } from '../../contacts/index.ts'
import type { AccountPart, PartPorts } from '../../pipeline/index.ts'
import type { GroupDirectory } from '../directory.ts'
import { createDesktopGroupRuntime } from '../group-runtime.ts'
import { createDesktopGroupServices, type GroupSurroundings } from '../group-services.ts'
import { deferred } from './deferred.ts'
import { createGroupList } from './group-list.ts'
import { createGroupMessages } from './group-messages.ts'

const { ACCOUNT_SYNC_SCOPE_CONV_PREFS } = AccountSyncScope

/** Who brings people into a group one by one tells of each. */
const NOTICES_PAUSE_MS = 1_000
const MUTE_END_POLL_MS = 20_000

/** The account's groups: they are read with its messages, and windows find them in its data. */
export function createAccountGroups(
  ports: PartPorts,
  { contacts }: Pick<AccountContacts, 'contacts'>,
  /** Meetings are told to a whole group. */
  calls: Pick<CallPorts, 'callEventIngress'>,
) {
  const { core, data, services, texts, runtime, lifecycle, work } = ports
  const { accountDid, serverTimeNow } = data
  let isStopped = false
  /** Whether the engine carries messages for the account. */
  let isOpen = false

  const logFailure = (error: unknown): void =>
    console.warn('[desktop-groups] work_failed', { message: messageOf(error) })

  const running = new Set<Promise<unknown>>()
  /** Nobody waits for it, but the end of the account. */
  function inBackground(task: Promise<unknown>): void {
    const done = task.catch(logFailure).finally(() => running.delete(done))
    running.add(done)
  }

  /** Not even the end of the account waits for it: an answer that comes later changes nothing. */
  function readInBackground(task: Promise<unknown>): void {
    task.catch((error) => isStopped || logFailure(error))
  }

  let chats: readonly Conversation[] = []
  let kinds = new Map<string | undefined, Conversation['kind']>()
  /** Each change of a group asks for the kinds of all, and a stranger can bring thousands. */
  function conversationKind(groupId: string) {
    if (chats !== core.messages.snapshot()) {
      chats = core.messages.snapshot()
      kinds = new Map(chats.map((chat) => [chat.groupId, chat.kind]))
    }
    const kind = kinds.get(groupId)
    return kind === 'privacy' || kind === 'group' ? kind : undefined
  }

  const notes = createGroupNotes(
    services.engine.chatSecure(),
    createGroupDescriptionRemote({
      ...createConvPrefGateway(services.services.store),
      loadRemarkPdk: services.loadRemarkPdk,
      notify: (did) => runtime().sendAccountSyncNotice(did, ACCOUNT_SYNC_SCOPE_CONV_PREFS),
      serverTimeNow,
    }),
  )
  const labelOf = createMemberLabel(contacts)
  const surroundings: GroupSurroundings = {
    ...deferred(
      texts,
      'addGroupConversation',
      'conversationIdForGroup',
      'removeConversation',
      'updateRemark',
    ),
    conversationKind,
    isRead: (...reading) => messages.traffic.isRead(...reading),
    async awaitSafeKey(...place) {
      await runtime().whenSettled()
      // Without the engine, nothing can be made up for that is left of a removal.
      if (!runtime().session()) throw new DesktopSessionError('ERR_OFFLINE')
      await messages.keys.awaitSafeKey(...place)
    },
    appendSystemMessage: (convId, text) => messages.appendSystemMessage(convId, text),
    memberLabel: async (did) => isolated(await labelOf(did)),
    memberNames: createMemberNames(contacts),
    authSnapshot: () => ({ loggedIn: !isStopped, did: accountDid, gen: Number(isStopped) }),
    broadcastGroupSystemMessage: (groupId, text) =>
      inBackground(messages.traffic.broadcastGroupSystem(groupId, text)),
    repeatUnheard(convId, signPub, since) {
      for (const row of core.messages.getConversation(convId)?.messages ?? []) {
        const isUnheard = row.status === 'sent' && row.sentDev !== signPub && row.ts >= since
        if (isUnheard) inBackground(core.messages.resend(convId, row.id))
      }
    },
    notifyPrivacyLeave: (...leave) => runtime().sendPrivacyLeave(...leave),
  }
  const group = createDesktopGroupServices({
    database: data.database,
    host: services,
    notes,
    timeline: surroundings,
    sweepDissolved: async () => isStopped || messages.keys.sweepDissolvedPrivacyGroups(),
  })
  group.announcements.bindAnnouncementAccount(accountDid)
  const groups = createDesktopGroupRuntime({
    services: group,
    owner: () => accountDid,
    kind: conversationKind,
    refreshActive: core.appState() === 'active',
    serverTimeNow,
  })

  const noticed = new Map<string, NodeJS.Timeout>()
  /** Lists have the group's new name then, also where nobody opens its chat. */
  function refreshAfterNotices(groupId: string): void {
    function refresh(): void {
      noticed.delete(groupId)
      if (!isStopped) readInBackground(groups.facts.refresh(groupId))
    }
    clearTimeout(noticed.get(groupId))
    noticed.set(groupId, setTimeout(refresh, NOTICES_PAUSE_MS).unref())
  }

  const messages = createGroupMessages({
    ...ports,
    surroundings,
    group,
    facts: groups,
    people: contacts,
    calls,
    onNotice: refreshAfterNotices,
  })
  const { traffic, keys, groupState } = messages

  const restore = groups.restoreWith({
    ...deferred(texts, 'addGroupConversation', 'removeGroupConversationIfEmpty'),
    checkPrivacyMembership: groupState.reconcilePrivacyMembership,
    deleteMyGroupRef: group.gateway.deleteMyGroupRef,
    listMyGroups: group.gateway.listMyGroups,
    listMyPrivacyGroups: group.privacyGateway.listMyPrivacyGroups,
    loadCursor: services.engine.loadCursor,
    loadDeviceSession: services.device.loadDeviceSession,
    getConversations: core.messages.snapshot,
    relayService: {
      refreshGroupSubs: traffic.refreshGroupSubs,
      recoverRestoredGroupKeys: keys.recoverRestoredGroupKeys,
      pullGroupNow: (groupId) => runtime().pullGroupNow(groupId),
    },
  })
  const restoreOnce = singleFlight<void, void>(() =>
    restore.restoreSocialFromStore(accountDid, { isCurrentAccount: () => !isStopped }),
  )

  const isSteady = () => isOpen && lifecycle().isSteady()
  const maySendReadReceipts = () => isOpen && lifecycle().maySendReadReceipts()

  /** An owner whom nobody answers makes a new key in the end. */
  const recoverGroup = (groupId: string): Promise<void> =>
    groups.facts.mySignPub(groupId)
      ? keys.ownerRekeyPrivacyIfMissing(groupId)
      : keys.recoverMissingGroupKey(groupId)

  async function recoverGroups(): Promise<void> {
    const missing = group.groups.getMyGroupIds().filter(group.groups.isGroupRecovering)
    if (isSteady()) await Promise.all(missing.map(recoverGroup))
  }

  const list = createGroupList({
    canRefresh: () => !isStopped && group.groups.isMyGroupsReady() && core.appState() === 'active',
    otherPrivacyGroups: () =>
      group.groups
        .getMyGroupIds()
        .filter((id) => groups.facts.mySignPub(id) && !groups.isWatched(id)),
    countMembers: (groupId) => group.roster.refreshPrivacyMemberCount(accountDid, groupId),
    checkMemberships: groupState.reconcilePrivacyMembership,
    refreshPrivacyGroup: (groupId) => group.privacy.refreshPrivacyGroupState(groupId, accountDid),
    recoverGroups,
    retryPendingIndex: () => restore.retryPendingGroupIndex(accountDid),
    inBackground,
    readInBackground,
  })

  /** A program that dies as the account comes to a group may have stored the membership alone. */
  function openMissingChats(): void {
    for (const groupId of group.groups.getMyGroupIds()) {
      if (isStopped || conversationKind(groupId)) continue
      const kind = groups.facts.mySignPub(groupId) ? 'privacy' : 'group'
      surroundings.addGroupConversation(groupId, '', kind)
      refreshAfterNotices(groupId)
    }
  }

  let hydration: Promise<void> | undefined
  async function load(): Promise<void> {
    hydration ??= groups.hydrate(accountDid).then(openMissingChats)
    const current = hydration
    try {
      await current
    } catch (error) {
      if (hydration === current) hydration = undefined
      throw error
    }
  }

  function isMuted(groupId: string): boolean {
    const permission = groups.facts.sendPermission(groupId)
    return !permission.allowed && permission.reason === 'muted'
  }

  const hasWaiting = (groupId: string): boolean => {
    const chat = core.messages.snapshot().find((each) => each.groupId === groupId)
    return chat?.messages.some(({ status }) => status === 'sending') ?? false
  }

  /** Groups in which a text waits for the end of a mute, of which nobody tells. */
  const heldBack = createLaterTries(async (groupId) => {
    await groups.facts.refresh(groupId)
    if (isStopped) return
    const isStillMuted = isMuted(groupId)
    heldBack.note(groupId, isStillMuted && hasWaiting(groupId))
    if (!isStillMuted) await texts().outbox.flushForGroup(groupId)
  }, MUTE_END_POLL_MS)

  function requireSend(groupId: string): void {
    if (isMuted(groupId)) heldBack.note(groupId, true)
    groups.requireSend(groupId)
  }

  const sender =
    (send: TextSender): TextSender =>
    (groupId, text, options) =>
      work.track(async () => {
        const permission = groups.facts.sendPermission(groupId)
        const isUnknown =
          !permission.allowed && ['loading', 'unavailable'].includes(permission.reason)
        if (isUnknown) await groups.facts.refresh(groupId)
        if (isStopped || work.interruptedSend()) throw new DesktopSessionError('ERR_STALE_SESSION')
        // The next attempt knows whether that has ended.
        if (isMuted(groupId)) readInBackground(groups.facts.refresh(groupId))
        requireSend(groupId)
        function isWanted(): boolean {
          // By now the group's store has been asked, and may have told of a mute.
          if (isMuted(groupId)) requireSend(groupId)
          return options.isWanted?.() ?? true
        }
        return send(groupId, text, { ...options, isWanted })
      })
  const sendNormal = sender(traffic.sendGroup)
  const sendPrivacy = sender(traffic.sendPrivacyGroup)

  const commands = createGroupUiCommands({
    oweGroupKeys: keys.oweGroupKeys,
    distributeGroupKey: keys.distributeGroupKey,
    noteMemberRemoval: keys.noteMemberRemoval,
    rotateGroupKeyAfterKick: keys.rotateGroupKeyAfterKick,
    admitMembers: groupState.admitMembers,
    group: group.normal,
  })

  const directory: GroupDirectory = {
    facts: groups.facts,
    services: group,
    edit: groups.edit,

    async ready() {
      await data.ready
      if (isStopped || data.loadError) throw new DesktopSessionError('ERR_STALE_SESSION')
      await load()
      if (!group.groups.isMyGroupsReady()) throw new DesktopSessionError('ERR_BUSY')
    },
    restore: restoreOnce,
    watchGroupList: list.watchGroupList,

    newGroupId,
    create: (input, picture) =>
      createGroupFromForm(
        {
          ...picture,
          ...surroundings,
          createGroup: group.normal.createGroup,
          createPrivacyGroup: group.privacy.createPrivacyGroup,
          setGroupAvatar: group.avatars.setGroupAvatarRef,
          oweGroupKeys: keys.oweGroupKeys,
          distributeGroupKey: keys.distributeGroupKey,
          sendMyGroupsSyncNotice: traffic.sendMyGroupsSyncNotice,
        },
        input,
      ),
    joinWith: (showPreview, getGroup = group.gateway.getGroup) =>
      createGroupInviteJoin({
        getGroup,
        getPrivacyGroup: group.privacyGateway.getPrivacyGroup,
        upsertMyGroupRef: group.gateway.upsertMyGroupRef,
        setGroupAvatarRef: group.avatars.setGroupAvatarRef,
        markInviteCardUsed: group.inviteCards.markInviteCardUsed,
        joinGroupByInvite: group.normal.joinGroupByInvite,
        whenWritten: group.groups.whenWritten,
        joinPrivacyByInvite: group.privacy.joinPrivacyByInvite,
        showPreview,
        relayService: {
          onGroupJoined: keys.onGroupJoined,
          onPrivacyGroupJoined: groupState.onPrivacyGroupJoined,
          sendMyGroupsSyncNotice: traffic.sendMyGroupsSyncNotice,
        },
      }),
    ...commands,
    removeAnonymousMember: keys.kickAndRotatePrivacyGroup,
    tellGroup: surroundings.broadcastGroupSystemMessage,
  }

  data.install({
    groups: directory,
    applyGroupNotePrefs: notes.applyGroupNotePrefs,
    groupAvatarRef: (groupId) => group.avatars.getAvatarRef(groupId) ?? undefined,
  })

  const releases = [
    group.avatars.subscribe(() => data.display?.refreshGroupAvatars()),
    groups.facts.subscribe(data.noteChange),
    core.onLifecycleChange((phase) => {
      groups.setRefreshActive(phase === 'active')
      list.syncListTimer()
    }),
  ]

  return {
    directory,

    async load(): Promise<void> {
      runtime().setMyGroupsSyncHandler(restore.syncGroupsFromIndex)
      await load()
      list.syncListTimer()
      if (!isStopped) {
        inBackground(notes.resumePendingGroupNotes(accountDid, group.groups.getMyGroupIds()))
      }
    },
    catchUp: restoreOnce,

    stop(): void {
      isStopped = true
      for (const release of releases) release()
      heldBack.forget()
      groups.setRefreshActive(false)
      list.syncListTimer()
      runtime().setMyGroupsSyncHandler(null)
    },
    async close(): Promise<void> {
      await Promise.allSettled([hydration, ...running])
      await groups.close()
      notes.clearGroupNotesInMemory()
    },

    timeline: {
      allMyGroups: group.groups.allMyGroups,
      groupSender: (isPrivacy) => (isOpen ? (isPrivacy ? sendPrivacy : sendNormal) : null),
      groupReadSender: () => (maySendReadReceipts() ? traffic.sendGroupReadReceipt : null),
      privacyReadSender: () => (maySendReadReceipts() ? traffic.sendPrivacyGroupRead : null),
      groupRules: { requireSend: groups.requireSend, signPub: groups.facts.mySignPub },
    },
    engine: {
      groups: {
        getMyGroupIds: groups.getMyGroupIds,
        subscribeMyGroups: groups.subscribeMyGroups,
        refreshGroupSubs: traffic.refreshGroupSubs,
        recoverRestoredGroupKeys: keys.recoverRestoredGroupKeys,
        /** The engine starts while they are still read. */
        async reconcilePrivacyMembership() {
          await load()
          await groupState.reconcilePrivacyMembership()
        },
        pullGroup: traffic.pullGroup,
        pullGroups: traffic.pullGroups,
        mergeStoredGroupReaction: traffic.mergeStoredGroupReaction,
        ingestGroupKey: keys.ingestGroupKey,
        onGroupKeyReq: keys.onGroupKeyReq,
        markGroupSentRead: (...marks) => texts().markGroupSentRead(...marks),
        encodePrivacyLeave,
        decodePrivacyLeave,
        applyPrivacyLeave: group.privacy.applyPrivacyLeave,
        sendGroupReactionWire: traffic.sendGroupReactionWire,
        sendPrivacyGroupReactionWire: traffic.sendPrivacyGroupReactionWire,
        sendGroupEditWire: traffic.sendGroupEditWire,
        sendPrivacyGroupEditWire: traffic.sendPrivacyGroupEditWire,
        activate() {
          isOpen = true
          traffic.watchGroups()
        },
        releaseGroupSubscriptions() {
          isOpen = false
          groupState.releaseGroupSubscriptions()
        },
        clearGroupState() {
          groupState.clearGroupState()
          traffic.forgetTraffic()
        },
      },
    },
  } satisfies AccountPart & Record<string, unknown>
}
