import { AccountSyncNotice, AccountSyncScope } from '@quorl/protocol-ts'
import { didKey } from '../../../../lib/index.ts'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import type { MessageWireActions } from '../outbox/index.ts'
import { frameText, type ReceiptDispatcher, type ReceiptMark } from '../receipts/index.ts'
import type { InboundRecovery } from '../recovery/index.ts'
import type { PlaintextSender, SendOptions } from '../send/index.ts'
import type { AccountGroups } from './account-parts.ts'
import type { OfflinePulls } from './offline-pulls.ts'
import type { TargetedPulls } from './targeted-pulls.ts'

/** What names a message from then on. */
export interface SentMessage {
  readonly seq: number
  readonly deviceHex: string
}

export type TextSendOptions = Pick<SendOptions, 'reuseSeq' | 'rememberSeq'>

/** How a conversation is reached. */
export interface Route {
  readonly peerDid?: string
}

export interface ConversationRef {
  readonly did?: string
  readonly groupId?: string
}

/** Null while no account runs. */
type Slot<Call> = (call: Call | null) => void

/** Where the host keeps what the engine does for it. */
export interface SenderSlots {
  setMessageSender: Slot<
    (peerDid: string, text: string, options?: TextSendOptions) => Promise<SentMessage>
  >
  setReactionSender: Slot<
    (route: Route, targetId: string, emoji: string, op: 'add' | 'remove') => Promise<void>
  >
  setEditSender: Slot<
    (route: Route, ...edit: TailOf<Parameters<MessageWireActions['sendEditWire']>>) => Promise<void>
  >
  setReadReceiptSender: Slot<(peerDid: string, marks: readonly ReceiptMark[]) => Promise<void>>
  setRetryHandler: Slot<InboundRecovery['retryDecrypt']>
  setPeerPullHandler: Slot<(conversation: ConversationRef) => Promise<void>>
  setBlockChangedNotifier: Slot<(ownerDid: string) => Promise<void>>
  setContactsChangedNotifier: Slot<(ownerDid: string) => Promise<void>>
  /** Stays when the account goes: conversations are deleted then too. */
  setCatchUpBeforeDelete: Slot<(conversation: ConversationRef) => Promise<void>>
}

type TailOf<T extends readonly unknown[]> = T extends readonly [unknown, ...infer Tail]
  ? Tail
  : never

export interface SenderPorts
  extends MessageWireActions,
    Pick<ReceiptDispatcher, 'sendReceipt'>,
    Pick<InboundRecovery, 'retryDecrypt'>,
    Pick<OfflinePulls, 'pullPeer'>,
    Pick<TargetedPulls, 'pullPeerNow' | 'pullGroupNow'>,
    Pick<AccountGroups, 'pullGroup'> {
  readonly slots: SenderSlots
  session(): DeviceSession | null
  sendPlaintext: PlaintextSender['send']
}

const { ACCOUNT_SYNC_SCOPE_BLOCKS, ACCOUNT_SYNC_SCOPE_CONTACTS } = AccountSyncScope

/** What the program around the engine sends through it. */
export function createSenders(ports: SenderPorts) {
  const { slots, session, sendPlaintext } = ports

  async function send(
    peerDid: string,
    text: string,
    options?: TextSendOptions,
  ): Promise<SentMessage> {
    const deviceHex = session()?.deviceId ?? ''
    return { seq: await sendPlaintext(peerDid, frameText(text), options), deviceHex }
  }

  /** Tells the account's other devices what to read again. */
  async function sendAccountSyncNotice(ownerDid: string, scope: number): Promise<void> {
    const self = session()
    if (!self || didKey(self.did) !== didKey(ownerDid)) throw new Error('ERR_ACCOUNT_SYNC_OWNER')
    const notice = AccountSyncNotice.encode({ scopes: [scope] }).finish()
    await sendPlaintext(self.did, notice, { messageType: MSG_TYPE.ACCOUNT_SYNC })
  }

  return {
    send,
    sendAccountSyncNotice,

    bindSenders(): void {
      slots.setMessageSender(send)
      slots.setReactionSender(({ peerDid = '' }, ...reaction) =>
        ports.sendReactionWire(peerDid, ...reaction),
      )
      slots.setEditSender(({ peerDid = '' }, ...edit) => ports.sendEditWire(peerDid, ...edit))
      slots.setReadReceiptSender((peerDid, marks) => ports.sendReceipt(peerDid, marks, 'read'))
      slots.setRetryHandler(ports.retryDecrypt)
      slots.setPeerPullHandler(({ did = '', groupId }) =>
        groupId ? ports.pullGroupNow(groupId) : ports.pullPeerNow(did),
      )
      slots.setBlockChangedNotifier((ownerDid) =>
        sendAccountSyncNotice(ownerDid, ACCOUNT_SYNC_SCOPE_BLOCKS),
      )
      slots.setContactsChangedNotifier((ownerDid) =>
        sendAccountSyncNotice(ownerDid, ACCOUNT_SYNC_SCOPE_CONTACTS),
      )
      slots.setCatchUpBeforeDelete(async ({ did, groupId }) => {
        if (groupId) await ports.pullGroup(groupId)
        else if (did) await ports.pullPeer(did)
      })
    },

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
