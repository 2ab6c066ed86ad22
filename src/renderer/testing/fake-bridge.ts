/*
 * Builds the globals that the page expects from the program, out of fakes for the single areas
 * that share one session. The page gets `bridge`; the test gets the fakes themselves, to publish
 * states or to read what was asked. Pairing, the window and the removal of the device are played
 * here, the rest comes from the imported fakes. The bridge is cast to `DesktopGlobals`, so the
 * type checker doesn't report a call that is absent from it.
 */
import type {
  DesktopClient,
  DesktopGlobals,
  DesktopSession,
  WindowSnapshot,
} from '../../bridge/index.ts'
import type { PairLoginClient, PairLoginState } from '../../bridge/login/index.ts'
import { fakeAccounts } from './fake-accounts.ts'
import { fakeChat } from './fake-chat.ts'
import { fakeContacts } from './fake-contacts.ts'
import { fakeConversations } from './fake-conversations.ts'
import { fakeExternalLogin } from './fake-external-login.ts'
import { fakeGroupCreation } from './fake-group-creation.ts'
import { fakeGroupInfo } from './fake-group-info.ts'
import { fakeGroupInvites } from './fake-group-invites.ts'
import { fakeGroupMembers } from './fake-group-members.ts'
import { fakeGroups } from './fake-groups.ts'
import { fakeProfile } from './fake-profile.ts'
import { fakeQuery } from './fake-query.ts'

const DONE = { ok: true, value: undefined } as const

/** As long as a real one, which decides how fine the code is. */
function createOffer(): string {
  // 530 bytes become 708 characters of base64, the last of them a '='. With the 11 of the prefix
  // that makes 719, so the cut at 718 takes off just that padding.
  const bytes = crypto.getRandomValues(new Uint8Array(530))
  return `quorl:pair:${btoa(String.fromCharCode(...bytes))}`.slice(0, 718)
}

function fakePairLogin(session: DesktopSession) {
  const query = fakeQuery<PairLoginState>(session, { phase: 'idle' })
  // Goes on counting after a cancel or refresh, so an id is never used twice within one fake.
  let attempts = 0

  async function start() {
    const attemptId = `attempt-${++attempts}`
    // Nothing is awaited between the two phases, so whoever reads the state after calling `start`
    // finds 'waiting-scan' already.
    query.publish({ phase: 'creating', attemptId })
    const qr = createOffer()
    query.publish({ phase: 'waiting-scan', attemptId, qr, expiresAt: Date.now() + 120_000 })
    return { ok: true, value: { attemptId } } as const
  }

  const client: PairLoginClient = {
    capability: { available: true },
    getSnapshot: query.getSnapshot,
    subscribe: query.subscribe,
    start,
    refresh: start,
    async cancel() {
      query.publish({ phase: 'idle' })
      return DONE
    },
  }
  return { client, query }
}

function fakeWindow() {
  const listeners = new Set<(snapshot: WindowSnapshot) => void>()
  let snapshot: WindowSnapshot = {
    platform: 'linux',
    maximized: false,
    fullScreen: false,
    focused: true,
    visible: true,
    minimized: false,
    closeBehavior: 'hide-to-tray',
  }

  const change = async (changes: Partial<WindowSnapshot>) => {
    snapshot = { ...snapshot, ...changes }
    // Goes through a copy, so a listener may subscribe or unsubscribe while it is being told.
    for (const listener of [...listeners]) listener(snapshot)
    return DONE
  }

  const client: DesktopGlobals['desktopWindow'] = {
    capability: { available: true },
    getSnapshot: async () => ({ ok: true, value: snapshot }),
    async subscribe(listener) {
      listeners.add(listener)
      // The present state comes first, before the caller has the function for unsubscribing.
      listener(snapshot)
      return () => void listeners.delete(listener)
    },
    minimize: () => change({ minimized: true }),
    setMaximized: (maximized) => change({ maximized }),
    setFullScreen: (fullScreen) => change({ fullScreen }),
    // Hides the window and nothing more, in keeping with 'hide-to-tray'.
    closeWindow: () => change({ visible: false }),
  }
  return client
}

/** The account lets this device go, and the user has to hear of it. */
function fakeRemoval() {
  const confirmed: string[] = []
  let isPending = false
  // Does nothing until `follow` is called. A removal before that still shows in `isPending`.
  let tell = () => {}

  return {
    isPending: () => isPending,
    /** What the user's confirmations were asked under. */
    confirmed,
    follow(listener: () => void): void {
      tell = listener
    },
    happen(): void {
      // Has to be set before `tell`, since a listener may ask for the identity at once and must
      // get 'device-removed'.
      isPending = true
      tell()
    },
    openAccounts: () => ({
      async execute({ requestId }: { readonly requestId: string }) {
        confirmed.push(requestId)
        // The first time, the program is busy.
        if (confirmed.length === 1) return { ok: false, error: { code: 'ERR_BUSY' } } as const
        // From the second confirmation on, the removal is settled, and the listener is told again.
        isPending = false
        tell()
        return DONE
      },
    }),
  }
}

/** A program behind the page that is the page's own. Nobody is signed in unless an account is given. */
export function createFakeBridge({ account = null }: { account?: string | null } = {}) {
  const session: DesktopSession = { account, generation: 1 }
  const pairLogin = fakePairLogin(session)
  const externalLogin = fakeExternalLogin(session)
  const conversations = fakeConversations(session)
  // Created after the conversations, because text typed in a chat goes to them as a draft.
  const chat = fakeChat(session, conversations.setDraft)
  const contacts = fakeContacts(session)
  const groupCreation = fakeGroupCreation(session)
  const groupInfo = fakeGroupInfo(session)
  const groupInvites = fakeGroupInvites(session)
  const groupMembers = fakeGroupMembers(session)
  const groups = fakeGroups(session, chat)
  const available = { available: true } as const
  const removal = fakeRemoval()
  const profile = fakeProfile(session)
  const accounts = fakeAccounts(session, {
    pairLogin: pairLogin.client,
    externalLogin: externalLogin.client,
  })

  const desktopApp: Pick<DesktopClient, 'getIdentity' | 'subscribe'> = {
    async getIdentity() {
      // A pending removal outranks the account; once it is confirmed, a page without an account is
      // 'unauthenticated' again.
      return {
        session,
        status: removal.isPending()
          ? 'device-removed'
          : account === null
            ? 'unauthenticated'
            : 'authenticated',
        capabilities: {
          pairLogin: available,
          googleLogin: available,
          appleLogin: available,
          walletLogin: available,
        },
      }
    },
    async subscribe(listener) {
      // The same message tells of the removal and of its confirmation; `getIdentity` says which it
      // was.
      removal.follow(() => listener({ kind: 'invalidated', connection: 'fake' }))
      listener({
        kind: 'snapshot',
        connection: 'fake',
        snapshot: { session, revision: 1, conversations: [], loaded: true, syncing: false },
      })
      return () => {}
    },
  }

  // Calls that the page doesn't make yet are missing.
  const bridge = {
    desktopApp,
    desktopWindow: fakeWindow(),
    desktopPairLogin: pairLogin.client,
    desktopExternalLogin: externalLogin.client,
    desktopAccounts: account === null ? removal.openAccounts : accounts.open,
    desktopConversations: conversations.client,
    desktopChat: chat.client,
    desktopMessages: chat.messages,
    desktopChatFiles: chat.files,
    desktopProfiles: profile.client,
    desktopContacts: contacts.client,
    desktopGroups: {
      capability: available,
      create: groupCreation.create,
      chat: groups.open,
      info: groupInfo.info,
    },
    desktopGroupManagement: {
      ...groups.management,
      ...groupInvites.open,
      members: groupMembers.open,
      notes: groupInfo.notes,
    },
  } as unknown as DesktopGlobals
  // Here `pairLogin` is the query, for publishing phases by hand, while the bridge holds its
  // client.
  return {
    bridge,
    pairLogin: pairLogin.query,
    externalLogin,
    removal,
    profile,
    accounts,
    conversations,
    chat,
    contacts,
    groupCreation,
    groupInfo,
    groupInvites,
    groupMembers,
    groups,
  }
}
