/*
 * Connects a host to the running engine: it builds the send functions and puts them, together with
 * pull and retry handlers, into the host's slots. Reactions and edits first choose a route,
 * privacy group before group before peer, and then go on to the matching wire call. Notices to the
 * account's own devices go through one helper, which refuses to send for an owner who is not the
 * account in session. Binding fills the slots, and unbinding sets them back to null except the one
 * for catching up before a deletion.
 */
import { AccountSyncNotice, AccountSyncScope } from '@quorl/protocol-ts'
import { didKey } from '../../../../lib/index.ts'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import type { MessageWireActions } from '../outbox/index.ts'
import { frameText, type ReceiptDispatcher, type ReceiptMark } from '../receipts/index.ts'
import type { InboundRecovery } from '../recovery/index.ts'
import type { PlaintextSender, SendOptions } from '../send/index.ts'
import type { AccountGroups } from './account-groups.ts'
import type { OfflinePulls } from './offline-pulls.ts'
import type { Route } from './route.ts'
import type { TargetedPulls } from './targeted-pulls.ts'

/** What names a message from then on. */
export interface SentMessage {
  readonly seq: number
  readonly deviceHex: string
}

/**
 * The host may pass just these four; a message type cannot be set from outside, since sendToSelf
 * sets it for its own notices.
 */
export type TextSendOptions = Pick<
  SendOptions,
  'isWanted' | 'noteClock' | 'rememberSeq' | 'reuseSeq'
>

export interface ConversationRef {
  readonly did?: string
  readonly groupId?: string
}

/** The same call for any conversation, in place of a peer. */
type Routed<Call> = Call extends (peerDid: string, ...rest: infer Rest) => infer Result
  ? (route: Route, ...rest: Rest) => Result
  : never

/**
 * Routed swaps the leading peerDid for a Route and keeps the remaining parameters and the result,
 * so these two follow any change to the wire calls.
 */
type ReactionSender = Routed<MessageWireActions['sendReactionWire']>
type EditSender = Routed<MessageWireActions['sendEditWire']>

/** Null while no account runs. */
type Slot<Call> = (call: Call | null) => void

/** Where the host keeps what the engine does for it. */
export interface SenderSlots {
  setMessageSender: Slot<
    (peerDid: string, text: string, options?: TextSendOptions) => Promise<SentMessage>
  >
  setReactionSender: Slot<ReactionSender>
  setEditSender: Slot<EditSender>
  setReadReceiptSender: Slot<(peerDid: string, marks: readonly ReceiptMark[]) => Promise<void>>
  setRetryHandler: Slot<InboundRecovery['retryDecrypt']>
  setPeerPullHandler: Slot<(conversation: ConversationRef) => Promise<void>>
  setBlockChangedNotifier: Slot<(ownerDid: string) => Promise<void>>
  setContactsChangedNotifier: Slot<(ownerDid: string) => Promise<void>>
  /** Stays when the account goes: conversations are deleted then too. */
  setCatchUpBeforeDelete: Slot<(conversation: ConversationRef) => Promise<void>>
}

export interface SenderPorts
  extends MessageWireActions,
    Pick<ReceiptDispatcher, 'sendReceipt'>,
    Pick<InboundRecovery, 'retryDecrypt'>,
    Pick<OfflinePulls, 'pullPeer'>,
    Pick<TargetedPulls, 'pullPeerNow' | 'pullGroupNow'> {
  readonly groups: AccountGroups
  readonly slots: SenderSlots
  /**
   * Asked again on every send, because the session can change or be null between calls.
   */
  session(): DeviceSession | null
  sendPlaintext: PlaintextSender['send']
}

const { ACCOUNT_SYNC_SCOPE_BLOCKS, ACCOUNT_SYNC_SCOPE_CONTACTS } = AccountSyncScope

/** What the program around the engine sends through it. */
export function createSenders(ports: SenderPorts) {
  // Taken off the ports object and called bare, so session and sendPlaintext must not rely on
  // `this`.
  const { slots, groups, session, sendPlaintext } = ports

  async function send(
    peerDid: string,
    text: string,
    options?: TextSendOptions,
  ): Promise<SentMessage> {
    // Read before the await, so the result names the device that was in session when the send
    // began, even if the session changes meanwhile. Without a session it is an empty string.
    const deviceHex = session()?.deviceId ?? ''
    return { seq: await sendPlaintext(peerDid, frameText(text), options), deviceHex }
  }

  // Sends to the account's own DID. The owner check comes first, so encode never runs for a wrong
  // owner, and a missing session fails with the same error. Owners are compared by didKey rather
  // than by the whole string.
  async function sendToSelf(ownerDid: string, messageType: number, encode: () => Uint8Array) {
    const self = session()
    if (!self || didKey(self.did) !== didKey(ownerDid)) throw new Error('ERR_ACCOUNT_SYNC_OWNER')
    await sendPlaintext(self.did, encode(), { messageType })
  }

  /** Tells the account's other devices what to read again. */
  const sendAccountSyncNotice = (ownerDid: string, scope: number): Promise<void> =>
    sendToSelf(ownerDid, MSG_TYPE.ACCOUNT_SYNC, () =>
      AccountSyncNotice.encode({ scopes: [scope] }).finish(),
    )

  // An empty id counts as not given: with privacyGroupId '' and groupId 'g1' the reaction goes to
  // the group. With no id at all it goes to the peer call with an empty peerDid.
  const sendReaction: ReactionSender = ({ privacyGroupId, groupId, peerDid = '' }, ...reaction) => {
    if (privacyGroupId) return groups.sendPrivacyGroupReactionWire(privacyGroupId, ...reaction)
    if (groupId) return groups.sendGroupReactionWire(groupId, ...reaction)
    return ports.sendReactionWire(peerDid, ...reaction)
  }

  const sendEdit: EditSender = ({ privacyGroupId, groupId, peerDid = '' }, ...edit) => {
    if (privacyGroupId) {
      // The privacy group call takes no third argument, so that one is skipped here and preview
      // moves up a place. Passing the edit on whole, as the other two routes do, would put the
      // wrong value in its position.
      const [targetId, newText, , preview] = edit
      return groups.sendPrivacyGroupEditWire(privacyGroupId, targetId, newText, preview)
    }
    if (groupId) return groups.sendGroupEditWire(groupId, ...edit)
    return ports.sendEditWire(peerDid, ...edit)
  }

  return {
    send,
    sendAccountSyncNotice,

    /** Tells the account's other devices that it has left a privacy group. */
    sendPrivacyLeave: (ownerDid: string, groupId: string, admissionId: string): Promise<void> =>
      sendToSelf(ownerDid, MSG_TYPE.SYSTEM, () => groups.encodePrivacyLeave(groupId, admissionId)),

    // Fills every slot, the one for deletions included. Calling it again simply hands over the
    // same handlers anew.
    bindSenders(): void {
      slots.setMessageSender(send)
      slots.setReactionSender(sendReaction)
      slots.setEditSender(sendEdit)
      slots.setReadReceiptSender((peerDid, marks) => ports.sendReceipt(peerDid, marks, 'read'))
      slots.setRetryHandler(ports.retryDecrypt)
      // These two pulls catch their own failures and only log them, so the host's promise resolves
      // even when the pull did not succeed.
      slots.setPeerPullHandler(({ did = '', groupId }) =>
        groupId ? ports.pullGroupNow(groupId) : ports.pullPeerNow(did),
      )
      slots.setBlockChangedNotifier((ownerDid) =>
        sendAccountSyncNotice(ownerDid, ACCOUNT_SYNC_SCOPE_BLOCKS),
      )
      slots.setContactsChangedNotifier((ownerDid) =>
        sendAccountSyncNotice(ownerDid, ACCOUNT_SYNC_SCOPE_CONTACTS),
      )
      // Uses the plain pulls instead of the "now" variants, so a failure reaches whoever is about
      // to delete. With neither id there is nothing to catch up on and it resolves at once.
      slots.setCatchUpBeforeDelete(async ({ did, groupId }) => {
        if (groupId) await groups.pullGroup(groupId)
        else if (did) await ports.pullPeer(did)
      })
    },

    // Has to stay in step with bindSenders: a slot added there and forgotten here would keep
    // calling into an account that has gone.
    unbindSenders(): void {
      slots.setMessageSender(null)
      slots.setReactionSender(null)
      slots.setEditSender(null)
      slots.setReadReceiptSender(null)
      slots.setRetryHandler(null)
      slots.setPeerPullHandler(null)
      slots.setBlockChangedNotifier(null)
      slots.setContactsChangedNotifier(null)
    },
  }
}
