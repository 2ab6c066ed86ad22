import { sha256 } from '../../../../crypto/index.ts'
import { gatewaysOver } from '../../../../gateways/testing/gateways.ts'
import { testNetwork } from '../../../../gateways/testing/network.ts'
import { type SignedIn, signIn } from '../../../../gateways/testing/signed-in.ts'
import { bytesToHex, shortDid, utf8 } from '../../../../lib/index.ts'
import { createDisk } from '../../../../storage/testing/disk.ts'
import { createRemarkKey } from '../../../identity/device/index.ts'
import { memoryStorage } from '../../../message/chat/session/testing/storage.ts'
import {
  createAnnouncedJoinState,
  createAnnouncementState,
  createGroupAvatars,
  createGroupKeyring,
  createGroupVisibleFrom,
  createInviteCardState,
  createPrivacyGk,
  createPrivacyInviteLinks,
} from '../../records/index.ts'
import { groupsInMemory } from '../../records/testing/groups-in-memory.ts'
import {
  createAnnouncementReader,
  createAnnouncementService,
  createGroupInviteExpiry,
  createGroupInviteLoader,
  createGroupInviteState,
  createNormalGroupService,
  createPrivacyGroupService,
  createSocialRestore,
} from '../index.ts'

const nothing = async () => {}
const never = async (): Promise<never> => {
  throw new Error('not in this test')
}

interface Chat {
  readonly id: string
  readonly groupId: string
  readonly kind: 'group' | 'privacy'
  name: string
  readonly notices: string[]
}

/** The conversations of one device, as far as groups are concerned. */
function conversations() {
  let chats: Chat[] = []
  const find = (groupId: string) => chats.find((chat) => chat.groupId === groupId)
  const byId = (convId: string) => chats.find(({ id }) => id === convId)

  return {
    chatOf: find,
    conversationKind: (groupId: string) => find(groupId)?.kind,
    conversationIdForGroup: (groupId: string) => find(groupId)?.id,
    addGroupConversation(groupId: string, name: string, kind: Chat['kind'] = 'group'): string {
      const id = `chat-${groupId}`
      if (!find(groupId)) chats.push({ id, groupId, kind, name, notices: [] })
      return id
    },
    removeConversation(convId: string): void {
      chats = chats.filter(({ id }) => id !== convId)
    },
    async removeGroupConversationIfEmpty(groupId: string): Promise<boolean> {
      const before = chats.length
      chats = chats.filter((chat) => chat.groupId !== groupId || chat.notices.length > 0)
      return chats.length < before
    },
    updateRemark(convId: string, name: string): void {
      const chat = byId(convId)
      if (chat) chat.name = name
    },
    appendSystemMessage: (convId: string, text: string) => void byId(convId)?.notices.push(text),
    getConversations: () =>
      chats.map(({ notices, ...chat }) => ({
        ...chat,
        messages: notices,
        hasMore: false,
      })) as never,
  }
}

export type Device = ReturnType<Awaited<ReturnType<typeof groupServices>>['start']>

/** People over one service network, with all that the groups' services need. */
export async function groupServices() {
  const net = await testNetwork()

  /** Another device of the same account has a disk of its own. */
  function start(account: SignedIn['account'] = net.phone.createAccount(), disk = createDisk()) {
    const signedIn = signIn(net, account)
    const { did } = signedIn.session
    const { serverTimeNow } = signedIn.clock
    const { kv, secure } = memoryStorage(disk)
    const gateway = gatewaysOver(signedIn.store)
    const auth = { loggedIn: true, did, gen: 1 }
    const told: string[] = []
    const notices: string[] = []
    const unread = new Map<string, () => void>()
    const chats = conversations()
    const groups = groupsInMemory(serverTimeNow)
    const keys = createGroupKeyring(secure)
    const links = createPrivacyInviteLinks(secure)
    const gk = createPrivacyGk(secure, links.clearPrivacyInviteLink)
    const announcements = createAnnouncementState(secure)
    const reader = createAnnouncementReader({ ...announcements, ...keys })
    const inviteState = createGroupInviteState()
    const shared = {
      ...chats,
      ...groups,
      ...keys,
      ...gk,
      ...links,
      ...announcements,
      ...reader,
      ...inviteState,
      ...createAnnouncedJoinState(kv),
      ...createGroupAvatars({ getString: never, setString: never, remove: never }),
      ...createInviteCardState(kv),
      ...createRemarkKey(secure),
      authSnapshot: () => ({ ...auth }),
      serverTimeNow,
      gateway,
      clearGroupNote: nothing,
      kvSet: kv.set,
      kvRemove: kv.remove,
      memberLabel: async (did: string) => shortDid(did),
      repeatUnheard() {},
      isRead(groupId: string, lookAgain: () => void): boolean {
        if (unread.has(groupId)) unread.set(groupId, lookAgain)
        return !unread.has(groupId)
      },
      broadcastGroupSystemMessage: (_: string, text: string) => void told.push(text),
      async notifyPrivacyLeave(_: string, groupId: string, admissionId: string) {
        notices.push(`${groupId}/${admissionId}`)
      },
    }
    const normal = createNormalGroupService(shared)
    const privacy = createPrivacyGroupService(shared)
    const invitePorts = {
      ...shared,
      ...gateway,
      ...normal,
      ...privacy,
      requireSession: signedIn.store.requireSession,
    }
    const expiry = createGroupInviteExpiry(invitePorts)
    const restore = createSocialRestore({
      ...shared,
      ...gateway,
      ...createGroupVisibleFrom(kv),
      ...normal,
      ...privacy,
      loadDeviceSession: signedIn.loadDeviceSession,
      waitForLocalAccountData: async () => true,
      restoreContactsFromStore: nothing,
      hydrateMyProfileFromServer: nothing,
      hydratePrivacyPrefs: nothing,
      checkPrivacyMembership: nothing,
      relayService: { refreshGroupSubs() {}, recoverRestoredGroupKeys() {}, pullGroupNow() {} },
    })

    return {
      ...shared,
      ...expiry,
      ...createGroupInviteLoader({ ...invitePorts, ...expiry }),
      ...createAnnouncementService({
        ...shared,
        ...normal,
        ...privacy,
        awaitSafeKey: nothing,
        storeGetGroup: gateway.getGroup,
        storeGetPrivacyGroup: gateway.getPrivacyGroup,
      }),
      normal,
      privacy,
      restore,
      account,
      disk,
      did,
      /** Whoever signs out and in again has another `gen`. */
      auth,
      /** What was said to whole groups, and what to the account's other devices. */
      told,
      notices,
      /** Groups of which the store has more, and what looks at each again once that is here. */
      unread,
      /** All devices of an account have the key that its other one seals with. */
      shareAccountKey: () => shared.storeRemarkPdk(did, bytesToHex(sha256(utf8(did)))),
      restoreAll: () => restore.restoreSocialFromStore(did, { isCurrentAccount: () => true }),
    }
  }

  return { net, start }
}
