import { messageStateOf } from '@quorl/app-core/api'
import {
  callGateVerdict,
  createCallEventIngressModule,
  createCallRefLinkModule,
  createCallTerminalStoreModule,
  createCallTimeline,
  createMeetingAnswers,
  createSignalingModule,
} from '@quorl/app-core/domains/call'
import type { CallEvent } from '@quorl/app-core/domains/message/chat/runtime'
import { didKey, joined, without } from '@quorl/app-core/lib'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { AccountContacts } from '../contacts/index.ts'
import type { AccountPart, PartPorts } from '../pipeline/index.ts'
import { desktopCallRecord } from './call-record.ts'

const nothing = () => undefined

/** The program takes part in no calls. It tells of those that were. */
export function createAccountCalls(
  { core, data, services, texts }: PartPorts,
  { contacts, privacy }: Pick<AccountContacts, 'contacts' | 'privacy'>,
) {
  const { serverTimeNow, chats, messages } = data
  const { get: kvGet, set: kvSet } = services.kv
  const state = messageStateOf(core)
  const links = createCallRefLinkModule()
  const answers = createMeetingAnswers({ serverTimeNow })
  const { bind, ...ingress } = createCallEventIngressModule({
    ...links,
    terminals: createCallTerminalStoreModule({ kvGet, kvSet, serverTimeNow }),
    serverTimeNow,
  })
  const timeline = createCallTimeline(state, {
    ...joined(without(chats, 'deleteConversation', 'loadOlderMessages'), messages),
    addConversation: (...peer) => texts().addConversation(...peer),
    reviveConv: (conversationId) => texts().reviveConv(conversationId),
    isAppForeground: () => core.appState() === 'active',
    notifyCallRecord: nothing,
  })
  let isStopped = false

  /** Nobody who is blocked writes here, whoever is said to have called. */
  function mayTell(peerDid: string, outgoing: boolean): boolean {
    const owner = state.ownerDid ?? ''
    if (!contacts.isBlockListReadyForAccount(owner) || !privacy.privacyPrefsLoadedFor(owner)) {
      throw new DesktopSessionError('ERR_MESSAGE_PRIVACY_NOT_READY')
    }
    const { whoCanCall: scope, callAllowlist: allowlist } = privacy.getPrivacyPrefsSnapshot()
    const verdict = callGateVerdict({
      isSelf: false,
      blocked: contacts.isBlocked(peerDid),
      isContact: contacts.isContact(peerDid),
      callerDid: peerDid,
      scope: outgoing ? 'anyone' : scope,
      allowlist,
    })
    return verdict === 'allowed'
  }

  async function consume(event: CallEvent): Promise<void> {
    const { accountDid, signal } = event
    if (isStopped || didKey(state.ownerDid ?? '') !== didKey(accountDid)) {
      throw new DesktopSessionError('ERR_STALE_SESSION')
    }
    const record = desktopCallRecord(event)
    if (!record) return
    const { peerDid, fromSelf } = signal
    const isOwnWord = fromSelf && record.outgoing
    if (isOwnWord || mayTell(peerDid, record.outgoing)) {
      await timeline.appendCallRecord(peerDid, record)
    }
  }

  // Also takes what nobody here will ever answer, so that it does not come again and again.
  void bind({ consume })

  return {
    stop(): void {
      isStopped = true
    },
    engine: {
      calls: {
        ...joined(links, answers),
        // The engine's own consumer would wait for a host that rings.
        callEventIngress: { ...ingress, bind: nothing },
        createSignalingModule(ports) {
          const signaling = createSignalingModule({ ...ports, serverTimeNow })
          data.install({ signaling })
          return signaling
        },
        notePushedRefDecoded: (ref, decodedKind) =>
          void links.resolvePushedRef(ref, {
            decodedKind,
            pushedCount: 0,
            freshInviteMeetingId: null,
          }),
        hangupTrace: nothing,
        inviteTrace: nothing,
      },
    },
  } satisfies AccountPart
}
